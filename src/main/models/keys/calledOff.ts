import { ExplainedError } from '../../frame/errors/index.ts'
import { unlessAborted } from '../../frame/work/index.ts'

/** What ends the trials of what the user has entered, by the id that it is for. */
const ends = new Map<string, AbortController>()

/** The user has cancelled what they had entered for this id, or for something new. */
export function callOffEntry(id = ''): void {
  ends.get(id)?.abort(new ExplainedError('This was cancelled, and nothing was stored.'))
  ends.delete(id)
}

/** Waits until a vendor has tried what the user has entered. Fails at once if they cancel it. */
export function unlessCalledOff<T>(id: string, trial: () => Promise<T>): Promise<T> {
  const end = ends.get(id) ?? new AbortController()
  ends.set(id, end)
  return unlessAborted(trial(), end.signal)
}
