import { inLine, unlessAborted } from '../../frame/work/index.ts'
import { isAnswered } from '../../services/connections/index.ts'
import type { Action } from './action.ts'
import type { Job } from './job.ts'

const LINE = 'changes in services'

/** Some servers go on for hours. */
const LONGEST_MS = 120_000

/**
 * Waits until the jobs that change something right now know what they have made. A mail can arrive in another account than it
 * was sent from.
 */
export const untilChangesAreReported = (): Promise<void> => inLine(LINE, async () => {})

/**
 * A request for a change, of which the job is told once there is an answer, though nobody waits for that any more. If the
 * request fails, the change may have been made all the same, and the job is told of it without an answer.
 */
export function reportingChange<T>(
  request: () => Promise<T>,
  { name, input }: Action,
  { onChange }: Job,
  answerIn: (told: T) => unknown,
  mayBeMade = (error: unknown) => !isAnswered(error),
): () => Promise<T> {
  if (!onChange) return request
  const work = async () => {
    const told = await request().catch(async error => {
      if (mayBeMade(error)) await onChange({ name, input, answer: undefined })
      throw error
    })
    await onChange({ name, input, answer: answerIn(told) })
    return told
  }
  return () => {
    const limit = AbortSignal.timeout(LONGEST_MS)
    const atWork = work()
    inLine(LINE, () => unlessAborted(atWork, limit)).catch(() => {})
    return atWork
  }
}
