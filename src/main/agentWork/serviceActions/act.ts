import { ExplainedError, forUser, messageOf } from '../../frame/errors/index.ts'
import { putIntoWords } from './answer.ts'
import type { Job } from './job.ts'
import { CHANGED, doNext } from './oneAction.ts'
import type { Refusal } from './permission.ts'
import { changesOf, keepInTask } from './send.ts'
import { resume, waitFor } from './waiting.ts'

/** What has come of a job. */
export interface End {
  readonly result: string
  /** The last action was not carried out, and `result` says why. */
  readonly refusal?: Refusal
  /** The next action waits for the user's word. Until then nothing more is done; after it, the job is to be done again. */
  readonly isWaiting?: boolean
  /** What was made, for the next run of the same step to go on with. */
  readonly createdId?: string
}

/**
 * Does what a job asks for in its service, as a person would: it looks first, then acts, and tells what it has found. After a
 * change it goes on only if the user wants more than that.
 */
export async function act(job: Job, signal: AbortSignal): Promise<End> {
  const { taskId } = job
  let { soFar, agreed: next } = resume(job)
  try {
    for (;;) {
      const came = await doNext(soFar, signal, next)
      next = undefined
      if (came === CHANGED) {
        // What was read is old as well.
        const done = soFar.done.filter(({ effect }) => effect !== 'reads')
        soFar = { ...soFar, done, whyAgain: CHANGED_SINCE }
        continue
      }
      if (!came) {
        // Told in words, a list would pass for all that there is.
        const cutOff = soFar.done.at(-1)?.incomplete
        if (cutOff) keepInTask(taskId, { cutOff })
        return { result: await putIntoWords(soFar, signal), createdId: soFar.createdId }
      }
      if ('settled' in came) {
        waitFor(soFar, came)
        return { result: '', isWaiting: true, createdId: soFar.createdId }
      }
      if (!('answer' in came))
        return { result: came.sentence + before(taskId), refusal: came, createdId: soFar.createdId }
      const { createdId = came.createdId } = soFar
      // Without any, it says that it has only read.
      keepInTask(taskId, { changed: changesOf(taskId) })
      soFar = { ...soFar, createdId, done: [...soFar.done, came] }
      if (came.effect !== 'reads' && !came.goesOn) return { result: came.answer, createdId }
    }
  } catch (error) {
    signal.throwIfAborted()
    const changes = before(taskId)
    if (!changes) throw error
    throw new ExplainedError(messageOf(error), forUser(error, 'acting') + changes, { cause: error })
  }
}

const CHANGED_SINCE = 'Something has changed there since you were asked, so nothing was done yet.'

/** Whoever tries again has to know what would be done twice. */
function before(taskId: string): string {
  const changes = changesOf(taskId)
  return changes.length > 0 ? ` Before that, ${changes.join(' ')}` : ''
}
