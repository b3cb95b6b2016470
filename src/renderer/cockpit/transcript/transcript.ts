import type { Entry } from '../../shared/conversation/entry.ts'

/** How many earlier entries are shown when the cockpit opens. */
const FIRST = 20

/**
 * The entries to show after the latest ones were read again. Known ones can have changed, such as a question that was
 * decided.
 */
export function withLatest(shown: readonly Entry[], latest: readonly Entry[]): readonly Entry[] {
  if (shown.length === 0) return latest.slice(-FIRST)
  const places = new Map(shown.map(({ id }, index) => [id, index]))
  const known = latest.findIndex(({ id }) => places.has(id))
  const first = latest[known]
  return first ? [...shown.slice(0, places.get(first.id)), ...latest.slice(known)] : [...shown, ...latest]
}
