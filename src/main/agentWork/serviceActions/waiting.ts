import { getTask } from '../../records/tasks/index.ts'
import type { Deed, Job, JobSoFar } from './job.ts'
import type { SettledAction, Waiting } from './oneAction.ts'
import { addToTaskMeta, changesMadeInTask } from './send.ts'

/** A job whose next action waits for the user, as its task keeps it: the answer can come days later, after a restart. */
interface Paused
  extends Pick<JobSoFar, 'request' | 'credentialId' | 'capabilityId' | 'targetResourceId' | 'createdId'> {
  readonly done: readonly Deed[]
  readonly settled: SettledAction
}

/**
 * Lets a job wait for the user. If its last change is the one that waits, what was read is no longer needed, and can be
 * long.
 */
export function pauseForApproval(soFar: JobSoFar, { question, settled }: Waiting): void {
  const { taskId, request, credentialId, capabilityId, targetResourceId, createdId, done } = soFar
  const isLast = settled.action.effect !== 'reads' && !settled.goesOn
  const kept = isLast ? done.map(deed => (deed.effect === 'reads' ? { ...deed, answer: '' } : deed)) : done
  const { step } = getTask(taskId)?.meta ?? {}
  // The present values aren't stored, since they are in the question.
  const action = { ...settled.action, present: undefined }
  const paused: Paused = {
    request,
    credentialId,
    capabilityId,
    targetResourceId,
    done: kept,
    settled: { ...settled, action },
    createdId,
  }
  // This number makes an approval count only for the question that the user has seen.
  const corrected = (step?.corrected ?? 0) + 1
  addToTaskMeta(taskId, { asks: question, paused, ...(step && { step: { ...step, corrected } }) })
}

/** As `pauseForApproval`, for as long as the user is asked in a box. If the application ends before they answer, it waits on. */
export function holdWhileAsked(soFar: JobSoFar, waiting: Waiting): () => void {
  pauseForApproval(soFar, waiting)
  return () => addToTaskMeta(soFar.taskId, NOTHING)
}

const NOTHING = { asks: undefined, paused: undefined }

interface Resumed {
  readonly soFar: JobSoFar
  /** What the user has agreed to since. */
  readonly agreed?: SettledAction
}

/** A job as it stood when it began to wait for the user, if it did. */
export function restoreJobSoFar(job: Job): Resumed {
  const { meta } = getTask(job.taskId) ?? {}
  const paused = meta?.paused as Paused | undefined
  if (!paused) return { soFar: { ...job, done: [] } }
  addToTaskMeta(job.taskId, NOTHING)
  const { done, settled, createdId, targetResourceId } = paused
  const own = createdId && job.targetResourceId === createdId ? { ...job, targetResourceId } : job
  // If the user has changed the step meanwhile, they have approved something else. Their question is gone, too.
  const isSame = (['request', 'credentialId', 'capabilityId', 'targetResourceId'] as const).every(
    field => paused[field] === own[field],
  )
  if (isSame && meta?.asks) return { soFar: { ...own, done, createdId }, agreed: settled }
  const changes = done.filter(({ effect }) => effect !== 'reads')
  const whyAgain = `Before this step was changed, ${changesMadeInTask(job.taskId).join(' ')}`
  return { soFar: { ...job, done: changes, ...(changes.length > 0 && { whyAgain }) } }
}
