import { useSyncExternalStore } from 'react'

export interface ActiveTask {
  readonly taskId: string
  readonly providerId: string
}

let active: ActiveTask | null = null
const changed = new Set<() => void>()

export function setActiveTask(task: ActiveTask): void {
  active = task
  for (const tell of changed) tell()
}

/** The task that was handed to a model last, and to which provider. */
export const useActiveTask = (): ActiveTask | null => useSyncExternalStore(subscribe, () => active)

function subscribe(tell: () => void): () => void {
  changed.add(tell)
  return () => changed.delete(tell)
}
