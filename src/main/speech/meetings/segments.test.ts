/*
 * Runs the real queue with real sound files, while a mock answers in place of the transcriber.
 * Each test lines up the mock's answers first, then adds pieces, and compares what the listener
 * was told, in order, or what `speechLeft` finds on the disk.
 */
import { mkdirSync, readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { beforeEach, expect, test, vi } from 'vitest'
import { speech } from '../../../../test/transcriber/index.ts'
import { createSegmentQueue, speechLeft } from './segments.ts'
import { whisperModelDir } from './speechModel.ts'
import { TranscriberGone } from './transcriber.ts'

// The copies made for the transcriber go to the temporary folder, so `sounds` can find them here
// too.
process.env.TMPDIR = homedir()
// The queue writes into this folder without creating it.
mkdirSync(whisperModelDir(), { recursive: true })

const runs = vi.hoisted(() => vi.fn())
// Only the transcribing is replaced. `TranscriberGone` stays the real class, which the queue
// checks with `instanceof`.
vi.mock(import('./transcriber.ts'), async original => ({ ...(await original()), transcribeLocalWav: runs }))

const YOU = { lane: 'you' } as const
const sounds = () => readdirSync(homedir(), { recursive: true }).filter(name => `${name}`.includes('tvk-'))

function listen(meetingId: string) {
  const heard: unknown[] = []
  const queue = createSegmentQueue(
    { meetingId, transcriptPath: '' },
    {
      onText: (_voice, offset, text) => heard.push([offset, text]),
      onFailure: (_voice, offset) => heard.push([offset]),
      onKept: reason => heard.push(reason),
    },
  )
  const say = (offset: number, ms: number) =>
    queue.enqueueSegment(YOU, offset, Buffer.from(speech('', ms), 'base64'))
  return { heard, queue, say }
}

beforeEach(() => runs.mockReset())

test('a piece is given up after its second try, and only by itself', async () => {
  const { heard, queue, say } = listen('a')
  // The recogniser fails once at the first piece. It always fails at the third, which is first tried together with its
  // neighbours.
  for (const text of [null, 'one', null, 'two', null, 'four', 'five']) {
    if (text) runs.mockResolvedValueOnce(text)
    else runs.mockRejectedValueOnce(new Error('killed'))
  }
  // Piece 1 fills the 30 seconds of a run alone and uses up the first two answers. Pieces 2 to 4
  // make 15 seconds and fail as one run, then go singly: 'two', a failure, 'four'.
  say(1, 30_000)
  for (const offset of [2, 3, 4]) say(offset, 5000)
  say(5, 30_000)
  await queue.drained()
  expect(heard).toEqual([[1, 'one'], [2, 'two'], [3], [4, 'four'], [5, 'five']])
  expect(sounds()).toEqual([])
})

test('a model that can’t be read once, since memory is short, is tried again', async () => {
  const { heard, queue, say } = listen('c')
  runs.mockRejectedValueOnce(new TranscriberGone('no transcriber')).mockResolvedValueOnce('one')
  say(1, 5000)
  await queue.drained()
  expect(heard).toEqual([[1, 'one']])
  expect(sounds()).toEqual([])
})

test('what waits when the application ends is known afterwards, and is written down then', async () => {
  // A run that never settles keeps its piece's file on the disk, as if the application had ended
  // meanwhile.
  const { promise: never } = Promise.withResolvers<string>()
  runs.mockReturnValueOnce(never)
  const ended = listen('b')
  // The later offset comes first, so the order expected below must come from sorting.
  for (const offset of [2000, 1000]) ended.say(offset, 20_000)
  await expect.poll(() => runs).toHaveBeenCalled()

  const left = speechLeft().get('b') ?? []
  expect(left.map(({ startOffsetMs, ms, voice }) => [startOffsetMs, ms, voice])).toEqual([
    [1000, 20_000, YOU],
    [2000, 20_000, YOU],
  ])
})
