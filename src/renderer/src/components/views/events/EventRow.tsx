/*
 * Draws one event from the parts that describeEvent takes out of it. The same content goes into
 * one of two frames, depending on whether the event names a task.
 */
import type { AppEvent } from '../../../../../contract/index.ts'
import { RegClickable, StateGlyph } from '../../../../shared/index.ts'
import { when } from '../../../lib/wording.ts'
import { Facts } from '../../controls/Facts.tsx'
import rows from '../rows.module.css'
import { describeEvent } from './describeEvent.ts'
import styles from './EventRow.module.css'

interface EventRowProps {
  event: AppEvent
  /**
   * What this returns is passed on to the clickable row.
   */
  onOpenTask(id: string): unknown
}

/** An entry of the list. If it is about a task, it opens that. */
export function EventRow({ event, onOpenTask }: EventRowProps) {
  // An event without a state gets an empty mark in place of the glyph.
  const { title, state, details, taskId } = describeEvent(event)
  const content = (
    <>
      {state ? <StateGlyph state={state} /> : <span className={styles.mark} />}
      <span className={rows.name}>{title}</span>
      <span className={rows.word}>{when(event.timestamp)}</span>
      <span className={`${rows.line} ${styles.details}`} data-tvk-work-of={event.agentId}>
        <Facts of={details} />
      </span>
    </>
  )
  // Without a task there is nothing to open, so the row is a plain element and not a button.
  if (!taskId) {
    return (
      <div className={rows.row} data-glyph>
        {content}
      </div>
    )
  }
  return (
    <RegClickable
      as="button"
      regId={`app.event.${event.id}`}
      surface="events"
      className={rows.row}
      data-glyph
      onClick={() => onOpenTask(taskId)}
    >
      {content}
    </RegClickable>
  )
}
