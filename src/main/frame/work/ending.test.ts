import { powerMonitor } from 'electron'
import { expect, test, vi } from 'vitest'
import { askBeforeTheEnd, doWork, mayEnd } from './index.ts'

test('a shutdown ends what is at work without a question, and one that was cancelled changes nothing for later', async () => {
  vi.useFakeTimers()
  askBeforeTheEnd()
  void doWork({ name: 'A letter' }, () => new Promise(() => {}))
  powerMonitor.emit('shutdown')
  expect(await mayEnd('quit')).toBe(true)
  vi.advanceTimersByTime(120_000)
  expect(await mayEnd('quit')).toBe(false)
  vi.useRealTimers()
})
