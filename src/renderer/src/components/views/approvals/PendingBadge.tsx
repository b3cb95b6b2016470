/*
 * Draws the same count twice: in full as text, and as a badge that screen readers skip and that
 * stops at 99+.
 */
import { grouped } from '../../../lib/wording.ts'
import { usePendingCount } from '../../work/approvals.ts'
import styles from './Approvals.module.css'

/** Shows how much waits for the user's decision. */
export function PendingBadge() {
  const count = usePendingCount()
  // The comparison matters: React would draw a bare 0.
  return (
    count > 0 && (
      <>
        <span className={styles.heard}>, {grouped(count)} waiting</span>
        <span className={styles.badge} aria-hidden>
          {count > 99 ? '99+' : count}
        </span>
      </>
    )
  )
}
