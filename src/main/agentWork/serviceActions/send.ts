import type { TaskMeta } from '../../../contract/index.ts'
import { ExplainedError, messageOf } from '../../frame/errors/index.ts'
import { HttpError, type SentChanges } from '../../frame/http/index.ts'
import { clipLine } from '../../frame/text/index.ts'
import { unlessAborted } from '../../frame/work/index.ts'
import { getTask, updateTask } from '../../records/tasks/index.ts'
import {
  getPlatformCredential,
  isAnswered,
  nameOfPlace,
  whenNotTooSoon,
} from '../../services/connections/index.ts'
import { type Action, actionNameForUser } from './action.ts'
import type { Job } from './job.ts'
import { mostTellingField, parametersForUser } from './parameters.ts'

/**
 * Waits for what a service says, also while it is busy. Nobody sits before a workflow's step, so that waits for the network as
 * well, unless that would do something twice. `isRepeatable` is told whether the request may have arrived.
 */
export const askService = <T>(
  { isStep }: Job,
  signal: AbortSignal,
  request: () => Promise<T>,
  isRepeatable: (wasSent: boolean) => boolean = () => true,
): Promise<T> =>
  unlessAborted(
    whenNotTooSoon(request, signal, wasSent => isStep && isRepeatable(wasSent)),
    signal,
  )

/**
 * Sends what has been agreed to. A change that was made is noted in its task at once. If its answer never comes, nobody
 * sends it again, and the task goes on saying that it may have been made: after a crash, too. `sent` counts what has left,
 * where the action is more than one request.
 */
export async function sendAndNoteChange<T>(
  action: Action,
  job: Job,
  signal: AbortSignal,
  request: () => Promise<T>,
  sent?: SentChanges,
): Promise<T> {
  const { taskId } = job
  // The user may have removed it while they were asked.
  if (!getPlatformCredential(action.credentialId)) {
    throw new ExplainedError('The connection that this needs was removed, so it was not carried out.')
  }
  if (action.effect === 'reads') return askService(job, signal, request)

  signal.throwIfAborted()
  const service = nameOfPlace(action)
  const what = namedIn(action)
  const unanswered = `${what} may have been carried out all the same. Look in ${service} before you try again.`
  const before = getTask(taskId)?.meta.sent
  addToTaskMeta(taskId, {
    unanswered,
    sent: [...(before ?? []), { title: `${what} in ${service}`, fields: parametersForUser(action) }],
  })
  try {
    const answer = await askService(job, signal, request, wasSent => (sent ? sent.count === 0 : !wasSent))
    const isRefused = (answer as { readonly isError?: boolean } | undefined)?.isError
    if (isRefused) addToTaskMeta(taskId, { ...ANSWERED, changed: changesMadeInTask(taskId), sent: before })
    else
      addToTaskMeta(taskId, {
        ...ANSWERED,
        changed: [...changesMadeInTask(taskId), `${what} was carried out in ${service}.`],
      })
    return answer
  } catch (error) {
    // What was cancelled can still be on its way.
    const mayBeMade = sent && !signal.aborted ? sent.count > 0 : !isAnswered(error)
    if (!mayBeMade) addToTaskMeta(taskId, { ...ANSWERED, sent: before })
    if (!mayBeMade || isAnswered(error) || signal.aborted) throw error
    throw new ExplainedError(messageOf(error), whyUnknown(error, service), { cause: error })
  }
}

const ANSWERED = { unanswered: undefined }

/** Why it isn't known whether a change was made. A service can answer with an error even after a mail has gone out. */
function whyUnknown(error: unknown, service: string): string {
  const [{ status } = {}] = [error, Object(error).cause].filter(each => each instanceof HttpError)
  return status
    ? `${service} had a fault of its own while it did this (HTTP ${status}).`
    : `${service} gave no answer.`
}

/** How the user knows an action: by its target or, if it has none, by whom it reaches, without the path to that field. */
function namedIn(action: Action): string {
  const { target } = action
  const first = mostTellingField(action)
  const about = target ? ` on “${clipLine(target, 120)}”` : first && ` (${clipLine(first, 120)})`
  return `“${actionNameForUser(action)}”${about}`
}

/** What a task has changed in services so far, a sentence each. */
export const changesMadeInTask = (taskId: string): readonly string[] => getTask(taskId)?.meta.changed ?? []

export function addToTaskMeta(taskId: string, part: Partial<TaskMeta>): void {
  const meta = getTask(taskId)?.meta
  if (meta) updateTask(taskId, { meta: { ...meta, ...part } })
}
