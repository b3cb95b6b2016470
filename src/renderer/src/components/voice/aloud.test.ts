/*
 * Runs the reading of replies against a stubbed `window.tavik` that records what would be spoken.
 * Each test captures the listener given to `onDelta` and writes pieces of a reply through it, as
 * the main process would. One covers text that arrives before the settings, the other a user who
 * speaks again before or during a reply.
 */
import { afterEach, expect, test, vi } from 'vitest'
import type { ChiefTurnText } from '../../../../contract/index.ts'
import { answerAloud, endReading, followReplies, readAloud, takeUnheard } from './aloud.ts'

// Removes only the stub. The maps and sets inside the tested module outlive a test, so the first
// one ends its turn before the second uses conversation 'c' again.
afterEach(() => vi.unstubAllGlobals())

test.each([
  [true, ['Good ', 'morning.']],
  [false, []],
])(
  'a reply that ends before the settings are known is read whole, if it is wanted: %s',
  async (speakAllReplies, read) => {
    const settings = Promise.withResolvers<object>()
    const said: string[] = []
    const due: boolean[] = []
    let write: (piece: ChiefTurnText) => void = () => {}
    const subscribe = (listener: typeof write) => {
      write = listener
      return () => {}
    }
    vi.stubGlobal('tavik', {
      chief: { onDelta: subscribe, onProse: () => () => {} },
      conversation: { replyDue: (isDue: boolean) => due.push(isDue), replyEnd() {} },
      voice: {
        onTtsDone() {},
        getConfig: () => settings.promise,
        speakStreamStart: async () => ({ ok: true, streamId: 's' }),
        speakStreamText: async (_id: string, text: string) => said.push(text),
        speakStreamEnd: async () => undefined,
      },
    })
    const unfollow = followReplies()
    // Not awaited here: it waits for the settings, which are resolved only after the text and the
    // end have come.
    const reading = readAloud('turn', 'c')
    for (const text of ['Good ', 'morning.']) write({ sessionId: 'c', turnId: 'turn', text })
    const end = endReading('turn', { hasFailed: false, asksUser: false })
    settings.resolve({ voiceEnabled: true, speakAllReplies })
    await Promise.all([reading, end])
    expect(said).toEqual(read)
    // Ending the turn removed its reading and nobody has spoken, so no reply is due in either
    // case.
    expect(due.at(-1)).toBe(false)
    unfollow()
  },
)

test('who goes on speaking hears one reply, which answers all that they said', async () => {
  const said: string[] = []
  const cancelled: string[] = []
  let write: (piece: ChiefTurnText) => void = () => {}
  let streams = 0
  vi.stubGlobal('tavik', {
    chief: {
      onDelta(listener: typeof write) {
        write = listener
        return () => {}
      },
      onProse: () => () => {},
    },
    conversation: { replyDue() {}, replyEnd() {} },
    voice: {
      onTtsDone() {},
      getConfig: async () => ({ voiceEnabled: true, speakAllReplies: false }),
      speakStreamStart: async () => ({ ok: true, streamId: `${++streams}` }),
      speakStreamText: async (_id: string, text: string) => said.push(text),
      speakStreamEnd: async () => undefined,
      speakStreamCancel: async (id: string) => cancelled.push(id),
    },
  })
  const unfollow = followReplies()
  const tell = async (turnId: string, text: string) => {
    write({ sessionId: 'c', turnId, text })
    // Lets the chained promises that start the stream and pass on the text finish before anything
    // is expected.
    await new Promise(resolve => setTimeout(resolve))
  }
  answerAloud('c')
  await readAloud('first', 'c')
  answerAloud('c')
  await tell('first', 'What would you like to buy?')
  // The second call came before any sound of the first reply, so that reply stays silent and
  // counts as unheard, once.
  expect([said, takeUnheard('c'), takeUnheard('c')]).toEqual([[], true, false])
  await readAloud('second', 'c')
  await tell('second', 'A lamp it is.')
  // The user has heard a part of this reply, so the next one doesn't have to answer the same again.
  answerAloud('c')
  await tell('second', ' A red one.')
  // Stream '1' belongs to the second reply, as the first never opened one. It was cancelled after
  // its first piece, so the later piece is dropped and nothing is left unheard.
  expect([said, cancelled, takeUnheard('c')]).toEqual([['A lamp it is.'], ['1'], false])
  unfollow()
})
