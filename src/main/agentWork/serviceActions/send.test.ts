import { expect, test, vi } from 'vitest'
import { freePort } from '../../../../test/process.ts'
import '../../frame/storage/testing.ts'

import { ExplainedError } from '../../frame/errors/index.ts'
import { getJson } from '../../frame/http/index.ts'
import { isAnswered } from '../../services/connections/index.ts'
import type { Job } from './job.ts'
import { askService } from './send.ts'

vi.mock('node:timers/promises', () => ({ setTimeout: async () => {} }))

test.each([
  // Whose request it is, how many changes were made before, and how often it is sent.
  ['of a workflow’s step waits until the network is back', true, 0, 2],
  ['of a task of its own fails at once', false, 0, 1],
  ['that is the second half of a change isn’t waited for, as the first would be done twice', true, 1, 1],
])('a request %s', async (_, isStep, count, times) => {
  const port = await freePort()
  const request = vi.fn(async () => 'read')
  // Nobody listens there, as where there is no network.
  request.mockImplementationOnce(() =>
    getJson<string>(`http://127.0.0.1:${port}/`).catch(cause => {
      throw new ExplainedError('Token refresh failed', undefined, { cause })
    }),
  )
  const asked = askService({ isStep } as Job, new AbortController().signal, request, () => count === 0)
  if (times > 1) expect(await asked).toBe('read')
  else {
    const failure = await asked.catch(error => error)
    // It was never sent, so nobody is told that it may have been carried out.
    expect([failure.message, isAnswered(failure)]).toEqual(['Token refresh failed', true])
  }
  expect(request).toHaveBeenCalledTimes(times)
})
