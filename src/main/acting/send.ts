import { setTimeout as sleep } from 'node:timers/promises'
import type { TaskMeta } from '../../contract/index.ts'
import { isAnswered, isTooFast, nameOfService } from '../connections/index.ts'
import { ExplainedError, messageOf } from '../errors/index.ts'
import { HttpError } from '../http/index.ts'
import { getTask, updateTask } from '../tasks/index.ts'
import { inLine, unlessAborted } from '../work/index.ts'
import type { Action } from './action.ts'
import type { Job } from './job.ts'

/**
 * Sends what has been agreed to. If the answer to a change never comes, nobody sends it again, and its task goes on saying
 * that it may have been made: after a crash, too.
 */
export function send<T>(
  action: Action,
  { taskId }: Job,
  signal: AbortSignal,
  request: () => Promise<T>,
): Promise<T> {
  const { effect, route, credentialId, platformId, name } = action
  if (effect === 'reads') return unlessAborted(patiently(request, signal), signal)

  async function change(): Promise<T> {
    signal.throwIfAborted()
    const service = nameOfService(platformId)
    const unanswered = `“${name}” may have been carried out all the same. Look in ${service} before you try again.`
    keepInTask(taskId, { unanswered })
    try {
      const answer = await unlessAborted(patiently(request, signal), signal)
      keepInTask(taskId, ANSWERED)
      return answer
    } catch (error) {
      if (isAnswered(error)) keepInTask(taskId, ANSWERED)
      if (isAnswered(error) || signal.aborted) throw error
      throw new ExplainedError(messageOf(error), `${service} gave no answer.`, { cause: error })
    }
  }

  // Many runs at once may write into the same document.
  return unlessAborted(inLine(route === 'rest' ? credentialId : taskId, change), signal)
}

const ANSWERED = { unanswered: undefined }

export function keepInTask(taskId: string, part: Partial<TaskMeta>): void {
  const meta = getTask(taskId)?.meta
  if (meta) updateTask(taskId, { meta: { ...meta, ...part } })
}

const PAUSE_MS = 15_000
/** Google counts by the minute. */
const PAUSES = 8

/** Whatever comes too fast is refused before it is done. */
async function patiently<T>(request: () => Promise<T>, signal: AbortSignal): Promise<T> {
  for (let pauses = 0; ; pauses++) {
    try {
      return await request()
    } catch (error) {
      if (!(error instanceof HttpError) || !isTooFast(error) || pauses === PAUSES) throw error
      await sleep(PAUSE_MS, undefined, { signal })
    }
  }
}
