/*
 * Lays out one provider's usage; describeUsage has already chosen the words for its status, so
 * nothing is decided here but which optional parts appear.
 */
import type { ProviderUsage } from '../../../../../contract/index.ts'
import rows from '../rows.module.css'
import styles from './DashboardView.module.css'
import { describeUsage } from './describeUsage.ts'

export function UsageRow({ usage }: { usage: ProviderUsage }) {
  // A share of 0 still draws an empty bar; only undefined leaves it out. A share of 0.25 fills 25%
  // of the width.
  const { figure, details, reason, share } = describeUsage(usage)
  return (
    <div className={`${rows.row} ${styles.row}`}>
      <span className={rows.name} dir="auto">
        {usage.providerName}
      </span>
      <span className={rows.word}>{figure}</span>
      <span className={`${rows.line} ${styles.details}`}>{details}</span>
      {reason && <span className={styles.reason}>{reason}</span>}
      {share !== undefined && (
        <div className={styles.bar}>
          <div style={{ width: `${share * 100}%` }} />
        </div>
      )}
    </div>
  )
}
