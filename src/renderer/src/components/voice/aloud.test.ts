import { afterEach, expect, test, vi } from 'vitest'
import type { ChiefTurnText } from '../../../../contract/index.ts'
import { endReading, followReplies, readAloud } from './aloud.ts'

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
    const reading = readAloud('turn', 'c')
    for (const text of ['Good ', 'morning.']) write({ sessionId: 'c', turnId: 'turn', text })
    const end = endReading('turn', { hasFailed: false, asksUser: false })
    settings.resolve({ voiceEnabled: true, speakAllReplies })
    await Promise.all([reading, end])
    expect(said).toEqual(read)
    expect(due.at(-1)).toBe(false)
    unfollow()
  },
)
