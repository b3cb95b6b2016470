import { useSyncExternalStore } from 'react'

let open: string | null = null
const changed = new Set<() => void>()

/**
 * Opens a task's sheet over the window, from any part of the working layout; null closes it. The sheet reads the
 * record itself, so an id is all that a list has to know.
 */
export function openTask(id: string | null): void {
  open = id
  for (const tell of changed) tell()
}

/** The id of the task whose sheet is open. */
export const useOpenTask = (): string | null => useSyncExternalStore(subscribe, () => open)

function subscribe(tell: () => void): () => void {
  changed.add(tell)
  return () => changed.delete(tell)
}
