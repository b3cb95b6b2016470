import { ExplainedError, forUser, messageOf } from '../../frame/errors/index.ts'
import { getTask } from '../../records/tasks/index.ts'
import { putAnswersIntoWords } from './answer.ts'
import type { Job, JobSoFar } from './job.ts'
import { CHANGED, doNextAction } from './oneAction.ts'
import type { Refusal } from './permission.ts'
import { addToTaskMeta, changesMadeInTask } from './send.ts'
import { NothingFits, Unchosen } from './takeTool.ts'
import { pauseForApproval, restoreJobSoFar } from './waiting.ts'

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
export async function carryOutActionByAction(job: Job, signal: AbortSignal): Promise<End> {
  const { taskId } = job
  let { soFar, agreed: next } = restoreJobSoFar(job)
  try {
    for (;;) {
      const came = await doNextAction(soFar, signal, next).catch(error => unlessStuck(error, soFar))
      next = undefined
      if (came === CHANGED) {
        // What was read is old as well.
        const done = soFar.done.filter(({ effect }) => effect !== 'reads')
        soFar = { ...soFar, done, whyAgain: CHANGED_SINCE }
        continue
      }
      if (!came || came instanceof NothingFits) return await inWords(soFar, signal, came)
      if ('settled' in came) {
        pauseForApproval(soFar, came)
        return { result: '', isWaiting: true, createdId: soFar.createdId }
      }
      if (!('answer' in came))
        return { result: came.sentence + before(taskId), refusal: came, createdId: soFar.createdId }
      const { createdId = came.createdId } = soFar
      // Without any, it says that it has only read.
      addToTaskMeta(taskId, { changed: changesMadeInTask(taskId) })
      soFar = { ...soFar, createdId, done: [...soFar.done, came] }
      if (came.effect === 'reads' || came.goesOn) continue
      const end = { result: answersOfChanges(soFar), createdId }
      if (!came.mayOnlyRead || job.isStep) return end
      try {
        return await inWords(soFar, signal)
      } catch (error) {
        signal.throwIfAborted()
        // It was carried out, which no model has to tell.
        console.warn('[Acting] What was found is told as it is:', error)
        return end
      }
    }
  } catch (error) {
    signal.throwIfAborted()
    const changes = before(taskId)
    if (!changes) throw error
    throw new ExplainedError(messageOf(error), forUser(error, 'acting') + changes, { cause: error })
  }
}

/** Where something has kept the job from going on, `why` says so beside what was found. */
async function inWords(soFar: JobSoFar, signal: AbortSignal, why?: NothingFits | null): Promise<End> {
  const { taskId, createdId, done } = soFar
  // Told in words, a list would pass for all that there is.
  const cutOff = done.at(-1)?.incomplete
  if (cutOff) addToTaskMeta(taskId, { cutOff })
  const result = [await putAnswersIntoWords(soFar, signal), ...inSight(soFar)].join('\n\n')
  const known = getTask(taskId)?.meta.cutOff ?? ''
  const all = why?.sentence.includes(known) ? [why.sentence] : [why?.sentence, known]
  addToTaskMeta(taskId, { cutOff: all.filter(Boolean).join(' ') || undefined })
  return { result, createdId }
}

/** Of three customers who were written to, all three are named. What may have been a look before that isn't handed on. */
const answersOfChanges = ({ done }: JobSoFar): string =>
  done
    .filter(({ effect, answer }) => effect !== 'reads' && answer)
    .filter(({ name, mayOnlyRead }) => !mayOnlyRead || name === done.at(-1)?.name)
    .map(({ answer }) => answer)
    .join('\n\n')

/** The longest answers that are told beside the words for them: a list, such as one of errors, and any other. */
const [LONGEST_LIST, LONGEST_ANSWER] = [500, 4000]

/** What may be a refusal stays in sight as it is: a weak model can take a declined payment for one that was made. */
const inSight = ({ done, isStep }: JobSoFar): string[] =>
  done
    .filter(({ mayOnlyRead }) => mayOnlyRead && !isStep)
    .filter(({ answer, isList }) => answer.length <= (isList ? LONGEST_LIST : LONGEST_ANSWER))
    .map(({ name, answer }) => `“${name}” has answered: ${answer}`)

/**
 * Where no model could say what comes next, what was done by then answers at least a question. A change that the user has
 * chosen themselves has to be done. Asked for a next one, models also say by “nothing fits” that there is none.
 */
function unlessStuck(error: unknown, { done, capabilityId }: JobSoFar): NothingFits | null {
  const enough = capabilityId ? done.find(({ name }) => name === capabilityId) : done[0]
  const isMade = capabilityId !== undefined && enough?.effect !== 'reads'
  if (!(error instanceof (isMade ? NothingFits : Unchosen)) || !enough) throw error
  return capabilityId && enough.effect === 'reads' ? null : error
}

const CHANGED_SINCE = 'Something has changed there since you were asked, so nothing was done yet.'

/** Whoever tries again has to know what would be done twice. */
function before(taskId: string): string {
  const changes = changesMadeInTask(taskId)
  return changes.length > 0 ? ` Before that, ${changes.join(' ')}` : ''
}
