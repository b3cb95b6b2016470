/*
 * Sends one failing lookup through both wrappers and counts the attempts: two where other input
 * could help, otherwise one.
 */
import '../../frame/storage/testing.ts'
import { expect, test, vi } from 'vitest'
import { ExplainedError } from '../../frame/errors/index.ts'
import { HttpError } from '../../frame/http/index.ts'
import type { JobSoFar } from './job.ts'
import { blameInputOnFailure, fillInAgainOnFailure } from './misfilled.ts'

/**
 * The cause is neither undefined nor an HttpError, so `couldBeBetter` leaves the verdict to
 * `isAnswered`.
 */
const late = new ExplainedError('It did not answer.', undefined, { cause: new Error('Timeout') })

test.each([
  ['leaves something out', new ExplainedError('The title is missing.'), 2],
  ['names what isn’t there', new HttpError('Not found', 404), 2],
  ['asks a service that is down', new HttpError('Down', 503), 1],
  ['asks a service that gives no answer', late, 1],
])('a model that %s gets a second try only where that can help', async (_what, failure, times) => {
  const attempt = vi.fn(() =>
    blameInputOnFailure({ name: 'read', input: {}, goesOn: false }, () => Promise.reject(failure)),
  )
  // `toBe` compares identity: the internal wrapper must be unwrapped to its cause, even after the
  // second failure.
  await expect(fillInAgainOnFailure({} as JobSoFar, attempt)).rejects.toBe(failure)
  expect(attempt).toHaveBeenCalledTimes(times)
})
