interface Dispatch {
  readonly agentId: string
  readonly cancel: AbortController
}

const running = new Map<string, Dispatch>()

/** The dispatches that run now, by the ids of their tasks. */
export const activeDispatches: ReadonlyMap<string, Dispatch> = running

/** Answers the signal that ends the dispatch when the user cancels it. */
export function addDispatch(taskId: string, agentId: string): AbortSignal {
  const cancel = new AbortController()
  running.set(taskId, { agentId, cancel })
  return cancel.signal
}

export const removeDispatch = (taskId: string): boolean => running.delete(taskId)

export const isAgentBusy = (agentId: string): boolean =>
  [...running.values()].some(dispatch => dispatch.agentId === agentId)

/** Whether there was one to cancel. */
export function cancelDispatch(taskId: string): boolean {
  const dispatch = running.get(taskId)
  dispatch?.cancel.abort(new Error('The task was cancelled.'))
  return dispatch !== undefined
}
