/*
 * Drives the strip through a stubbed stream and a fake clock, and reads the result from the page.
 * Each test mounts a view with `show`, sends chunks with `think`, and moves time with `wait`; both
 * wrap their work in `act`, so that React has rendered before the page is read.
 */
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { TaskStreamChunk } from '../../../../contract/index.ts'
import { render } from '../../../shared/testing.tsx'
import { InnerMonologue } from './InnerMonologue.tsx'

/**
 * Nothing here clears this set. It empties only when views unsubscribe, and the last test relies
 * on that.
 */
const listeners = new Set<(chunk: TaskStreamChunk) => void>()

beforeEach(() => {
  // Only these two are faked, so other timers and promises keep running by themselves.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  vi.stubGlobal('tavik', {
    onThinkingStream: (listener: (chunk: TaskStreamChunk) => void) => {
      listeners.add(listener)
      return () => listeners.delete(listener)
    },
  })
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
})

const think = (chunk: string, done = false, taskId = 't1') =>
  act(async () => {
    for (const listener of listeners) listener({ taskId, chunk, done })
  })
const wait = (ms: number) => act(async () => vi.advanceTimersByTime(ms))

async function show(task: string | null = 't1', isAnthropicProvider = true) {
  const view = (id: string | null) => (
    <InnerMonologue activeTaskId={id} isAnthropicProvider={isAnthropicProvider} />
  )
  const { page, rerender } = await render(view(task))
  return {
    // The newest line ends in the cursor, which is cut off to compare the bare text.
    lines: () => [...page.querySelectorAll('p')].map(line => line.textContent?.replace(' ▮', '')),
    shown: () => page.querySelector('aside') !== null,
    follow: (id: string | null) => rerender(view(id)),
  }
}

test('thoughts become sentences and fade when the model has finished', async () => {
  const { lines, shown } = await show()
  await think('Not for this task. ', false, 't2')
  expect(shown()).toBe(false)
  // The point in 3.14 ends no sentence, but the line break does. "Next we" waits in the buffer
  // until the stream is done.
  for (const chunk of ['Ok. The plan is sim', 'ple. Pi is 3.14 today\nNext', ' we']) await think(chunk)
  expect(lines()).toEqual(['The plan is simple.', 'Pi is 3.14 today'])
  await think('', true)
  expect(lines().at(-1)).toBe('Next we')
  // The lines rest for 1500 ms and then fade for 400, so 1499 is just too early and 1499 + 401 =
  // 1900 is the end.
  await wait(1499)
  expect(shown()).toBe(true)
  await wait(401)
  expect(shown()).toBe(false)
})

test('only the last fourteen lines stay', async () => {
  const { lines } = await show()
  await think(Array.from({ length: 20 }, (_, at) => `Thought number ${at}\n`).join(''))
  expect(lines()).toHaveLength(14)
  expect(lines()[0]).toBe('Thought number 6')
})

test('a task that ends in the middle of a thought takes its lines along', async () => {
  const { shown, follow } = await show()
  await think('A thought without an end. ')
  await follow(null)
  await wait(1900)
  expect(shown()).toBe(false)
})

test('other vendors are not listened to', async () => {
  await show('t1', false)
  expect(listeners.size).toBe(0)
})
