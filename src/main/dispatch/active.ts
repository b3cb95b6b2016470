import { ExplainedError } from '../errors/index.ts'

const running = new Map<string, AbortController>()

/** The dispatches that run now, by the ids of their tasks. */
export const activeDispatches: ReadonlyMap<string, AbortController> = running

/** Answers the signal that ends the dispatch when the user cancels it. */
export function addDispatch(taskId: string): AbortSignal {
  const cancel = new AbortController()
  running.set(taskId, cancel)
  return cancel.signal
}

export const removeDispatch = (taskId: string): boolean => running.delete(taskId)

/** Whether there was one to cancel. */
export function cancelDispatch(taskId: string): boolean {
  const dispatch = running.get(taskId)
  dispatch?.abort(new ExplainedError('The task was cancelled.'))
  return dispatch !== undefined
}
