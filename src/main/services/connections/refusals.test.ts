/*
 * Checks how long and how often nested retries repeat a refused request.
 */
import { expect, test, vi } from 'vitest'
import { HttpError } from '../../frame/http/index.ts'
import { whenNotTooSoon } from './refusals.ts'

// Pauses move the faked clock instead of taking real time.
vi.mock('node:timers/promises', () => ({ setTimeout: (ms: number) => vi.advanceTimersByTime(ms) }))

test('a service that refuses for good is waited for 75 seconds, also where one wait lies inside another', async () => {
  vi.useFakeTimers({ toFake: ['performance'] })
  const began = performance.now()
  const refuses = vi.fn(() => Promise.reject(new HttpError('Too fast', 429, '')))
  await expect(whenNotTooSoon(() => whenNotTooSoon(refuses))).rejects.toThrow('Too fast')
  // Tries fall at 0, 15, 30, 45, 60 and 75 seconds; by then the outer wait is over too.
  expect([performance.now() - began, refuses.mock.calls.length]).toEqual([75_000, 6])
  vi.useRealTimers()
})
