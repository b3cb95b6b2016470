import { grouped } from '../../../lib/wording.ts'
import styles from './CuTaskCard.module.css'
import { cacheShare } from './Figures.tsx'
import type { Run } from './runs.ts'

/** What came of a task, and what it has used. Why one couldn't begin stands below its card. */
export function Ending({ end }: { end: NonNullable<Run['end']> }) {
  const { state, detail, expectationResult, cost } = end
  if (!cost) return null
  return (
    <div className={styles.ending} data-state={state}>
      <p className={styles.notice}>
        <strong className="caption">{state}</strong>
        {expectationResult && ` · expectation: ${expectationResult}`} — {detail}
      </p>
      <p className="second">
        cost: {cost.iterations} iters · uncached input {grouped(cost.tokensIn)} · cache-read{' '}
        {grouped(cost.cacheRead)} · cache-write {grouped(cost.cacheCreation)} ({cacheShare(cost) ?? 0}% cache)
        · output {grouped(cost.tokensOut)}
      </p>
    </div>
  )
}
