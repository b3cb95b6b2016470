import type { Entry } from '../../shared/conversation/entry.ts'

/** As much is shown of what was said before the cockpit was opened. */
const FIRST = 20

/** What is shown after the latest messages were read again. They can have changed since, as a question that is decided. */
export function withLatest(shown: readonly Entry[], latest: readonly Entry[]): readonly Entry[] {
  if (shown.length === 0) return latest.slice(-FIRST)
  const places = new Map(shown.map(({ id }, index) => [id, index]))
  const known = latest.findIndex(({ id }) => places.has(id))
  const first = latest[known]
  return first ? [...shown.slice(0, places.get(first.id)), ...latest.slice(known)] : [...shown, ...latest]
}
