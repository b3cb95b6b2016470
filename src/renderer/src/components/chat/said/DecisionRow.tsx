import type { Event } from '../../../../shared/conversation/entry.ts'
import { Outcome } from '../../../../shared/conversation/Outcome.tsx'
import styles from './Said.module.css'

/** What became of something that the user decided. */
export function DecisionRow({ event }: { event: Event }) {
  return (
    <li className={styles.event} data-state={event.state} title={event.detail}>
      <Outcome {...event} />
    </li>
  )
}
