/*
 * Draws the outcome of a decision as one list row: a glyph for its state, the action in bold if
 * there is one, then the text, with the detail as tooltip.
 */
import { StateGlyph } from '../../../../shared/icons.tsx'
import type { Event } from '../talk/entry.ts'
import styles from './Said.module.css'

/** What became of something that the user decided. */
export function EventRow({ event }: { event: Event }) {
  const { state, action, text, detail } = event
  return (
    <li className={styles.event} data-state={state} title={detail}>
      <StateGlyph state={state} />
      <p className={styles.outcome}>
        {action && <strong className={styles.deed}>{action}: </strong>}
        {text}
      </p>
    </li>
  )
}
