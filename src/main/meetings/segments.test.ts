/*
 * Checks that the segment queue gives up on waiting speech after repeated hangs, yet takes new
 * speech afterwards and leaves no sound files behind. The transcriber's run is mocked; the queue
 * and its files are real.
 */
import { mkdirSync, readdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { expect, test, vi } from 'vitest'
import { speech } from '../../../test/transcriber/index.ts'
import { createSegmentQueue } from './segments.ts'
import { whisperModelDir } from './speechModel.ts'
import { TranscriberHangs } from './transcriber.ts'

// On POSIX systems tmpdir() follows TMPDIR, so the sound of each run also lands where the last
// check looks.
process.env.TMPDIR = homedir()
mkdirSync(whisperModelDir(), { recursive: true })

const runs = vi.hoisted(() => vi.fn())
vi.mock(import('./transcriber.ts'), async original => ({ ...(await original()), transcribeLocalWav: runs }))

const YOU = { lane: 'you' } as const
/**
 * As long as a run may be, so no two segments share one.
 */
const HALF_A_MINUTE = Buffer.from(speech('', 30_000), 'base64')

test('a transcriber that hangs again and again doesn’t keep the minutes waiting for hours', async () => {
  runs.mockRejectedValue(new TranscriberHangs('hangs'))
  const heard: unknown[] = []
  const queue = createSegmentQueue({
    onText: (_voice, offset, text) => heard.push([offset, text]),
    onFailure: (_voice, offset) => heard.push([offset]),
  })
  for (let offset = 0; offset < 100; offset++) queue.enqueueSegment(YOU, offset, HALF_A_MINUTE)
  await queue.drained()
  // The third hang in a row drops the 97 segments still waiting, without a failure reported for
  // them.
  expect(heard).toEqual([[0], [1], [2]])

  runs.mockResolvedValue('It is quick again.')
  queue.enqueueSegment(YOU, 100, HALF_A_MINUTE)
  await queue.drained()
  expect(heard.at(-1)).toEqual([100, 'It is quick again.'])
  expect(readdirSync(homedir(), { recursive: true }).filter(name => `${name}`.includes('.wav'))).toEqual([])
})
