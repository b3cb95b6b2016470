import { useSyncExternalStore } from 'react'
import { createValue } from '../../lib/value.ts'

const open = createValue<string | null>(null)

/**
 * Opens the sheet of a task from any part of the working layout; null closes it. The sheet reads the record itself, so
 * an id is enough.
 */
export const openTask = open.set

/** The id of the task whose sheet is open. */
export const useOpenTask = open.useValue

export const useIsOpenTask = (id: string): boolean =>
  useSyncExternalStore(open.follow, () => open.get() === id)

/** Shows another task in the open sheet. If the user has opened something else or closed it, nothing happens. */
export function openInPlaceOf(id: string | null, next: string): void {
  if (open.get() === id) open.set(next)
}
