import { getTask } from '../tasks/index.ts'
import type { Deed, Job, JobSoFar } from './job.ts'
import type { Settled, Waiting } from './oneAction.ts'
import { keepInTask } from './send.ts'

/** A job whose next action waits for the user, as its task keeps it: the answer can come days later, after a restart. */
interface Paused extends Pick<Job, 'request' | 'credentialId' | 'capabilityId' | 'targetResourceId'> {
  readonly done: readonly Deed[]
  readonly settled: Settled
}

/** Nothing is left to be read once the last change is made, and what was read can be long. */
export function waitFor(soFar: JobSoFar, { question, settled }: Waiting): void {
  const { taskId, request, credentialId, capabilityId, targetResourceId, done } = soFar
  const isLast = settled.action.effect !== 'reads' && !settled.goesOn
  const kept = isLast ? done.map(deed => ({ ...deed, answer: '' })) : done
  const { step } = getTask(taskId)?.meta ?? {}
  // What stands there now is in the question.
  const action = { ...settled.action, present: undefined }
  const paused: Paused = {
    request,
    credentialId,
    capabilityId,
    targetResourceId,
    done: kept,
    settled: { ...settled, action },
  }
  // An approval counts for what was shown, and not for what comes after it.
  const corrected = (step?.corrected ?? 0) + 1
  keepInTask(taskId, { asks: question, paused, ...(step && { step: { ...step, corrected } }) })
}

/** What was done for a job before it waited, and the action that the user has agreed to since. */
export function resume(job: Job): { readonly done: readonly Deed[]; readonly agreed?: Settled } {
  const paused = getTask(job.taskId)?.meta.paused as Paused | undefined
  if (!paused) return { done: [] }
  keepInTask(job.taskId, { asks: undefined, paused: undefined })
  // Whoever has changed the step meanwhile has agreed to something else.
  const isSame = (['request', 'credentialId', 'capabilityId', 'targetResourceId'] as const).every(
    field => paused[field] === job[field],
  )
  return isSame ? { done: paused.done, agreed: paused.settled } : { done: [] }
}
