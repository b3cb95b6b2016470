import { createValue } from '../../lib/value.ts'

const open = createValue<string | null>(null)

/**
 * Opens a task's sheet over the window, from any part of the working layout; null closes it. The sheet reads the
 * record itself, so an id is all that a list has to know.
 */
export const openTask = open.set

/** The id of the task whose sheet is open. */
export const useOpenTask = open.useValue

/** Shows another task in the sheet of this one, unless the user has closed it meanwhile. */
export function openInPlaceOf(id: string | null, next: string): void {
  if (open.get() === id) open.set(next)
}
