import { getTask } from '../../records/tasks/index.ts'
import type { Deed, Job, JobSoFar } from './job.ts'
import type { Settled, Waiting } from './oneAction.ts'
import { keepInTask } from './send.ts'

/** A job whose next action waits for the user, as its task keeps it: the answer can come days later, after a restart. */
interface Paused extends Pick<Job, 'request' | 'credentialId' | 'capabilityId' | 'targetResourceId'> {
  readonly done: readonly Deed[]
  readonly settled: Settled
}

/**
 * Lets a job wait for the user. If its last change is the one that waits, what was read is no longer needed, and can be
 * long.
 */
export function waitFor(soFar: JobSoFar, { question, settled }: Waiting): void {
  const { taskId, request, credentialId, capabilityId, targetResourceId, done } = soFar
  const isLast = settled.action.effect !== 'reads' && !settled.goesOn
  const kept = isLast ? done.map(deed => ({ ...deed, answer: '' })) : done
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
  }
  // This number makes an approval count only for the question that the user has seen.
  const corrected = (step?.corrected ?? 0) + 1
  keepInTask(taskId, { asks: question, paused, ...(step && { step: { ...step, corrected } }) })
}

/** What was done for a job before it waited, and the action that the user has agreed to since. */
export function resume(job: Job): { readonly done: readonly Deed[]; readonly agreed?: Settled } {
  const paused = getTask(job.taskId)?.meta.paused as Paused | undefined
  if (!paused) return { done: [] }
  keepInTask(job.taskId, { asks: undefined, paused: undefined })
  // If the user has changed the step meanwhile, they have approved something else.
  const isSame = (['request', 'credentialId', 'capabilityId', 'targetResourceId'] as const).every(
    field => paused[field] === job[field],
  )
  return isSame ? { done: paused.done, agreed: paused.settled } : { done: [] }
}
