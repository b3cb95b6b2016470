/*
 * Shows a card for each meeting that the main process offers and passes the user's answer on.
 * Offers arrive as events, `followJoins` puts them into the shared `joins` value, and `JoinCards`
 * draws from it. Recording doesn't start here: `askToRecord` opens the dialog with the terms
 * first.
 */
import type { JoinCard } from '../../../../contract/index.ts'
import { RegButton, StateGlyph } from '../../../shared/index.ts'
import { createValue } from '../../lib/value.ts'
import { when } from '../../lib/wording.ts'
import styles from './JoinCards.module.css'
import { askToRecord } from './MeetingStart.tsx'
import { isRecorded, meeting } from './meeting.ts'

/** The meetings that are offered now. */
export const joins = createValue<readonly JoinCard[]>([])
/**
 * Answers a new array and leaves the stored one as it is. An unknown id simply removes nothing.
 */
const without = (joinId: string) => joins.get().filter(card => card.joinId !== joinId)

/** Follows which meetings are offered. The main process decides that, and for how long. */
export function followJoins(): void {
  // A card that comes again under the same `joinId` replaces the old one and moves to the end, so
  // the ids stay unique as keys.
  window.tavik.meeting.onJoinCard(card => joins.set([...without(card.joinId), card]))
  window.tavik.meeting.onJoinGone(joinId => joins.set(without(joinId)))
}

/**
 * Looked up by `appId`. Without one, the caption leaves the place out.
 */
const PLACES = { meet: 'in Meet', teams: 'in Teams', zoom: 'in Zoom' } as const

/** Offers to record meetings from the calendar that begin now, if the user wants to be reminded of them. */
export function JoinCards() {
  const { phase } = meeting.useValue()
  // Both hooks have to run before the early return below, since React needs the same hooks in
  // every render.
  const all = joins.useValue()
  if (all.length === 0) return null
  // Pressing “Dismiss” only tells the main process. The card leaves this list when `onJoinGone`
  // reports its id.
  const cards = all.map(card => {
    const { joinId, title, startsAt, isByCalendar, appId, canOpen } = card
    return (
      <section key={joinId} className={styles.card} aria-label={`Meeting: ${title}`}>
        <p className={`caption ${styles.state}`}>
          <StateGlyph state="waiting" />
          {`Meeting at ${when(startsAt)}${appId ? ` ${PLACES[appId]}` : ''}${isByCalendar ? ', by your calendar' : ''}`}
        </p>
        <h3 className={`cut ${styles.title}`} dir="auto">
          {title}
        </h3>
        <p className="second">
          {isRecorded(phase)
            ? 'Another meeting is being recorded. Stop that one first.'
            : 'Nothing is recorded until you have agreed to the terms.'}
        </p>
        <div className={styles.answers}>
          <RegButton
            regId={`chief.join.${joinId}`}
            surface="chief"
            className="button primary"
            disabled={isRecorded(phase)}
            onClick={() => askToRecord(card)}
          >
            Record it …
          </RegButton>
          {canOpen && (
            <RegButton
              regId={`chief.join-open.${joinId}`}
              surface="chief"
              className="button"
              onClick={() => window.tavik.meeting.openCall(joinId)}
            >
              Open call
            </RegButton>
          )}
          <RegButton
            regId={`chief.join-dismiss.${joinId}`}
            surface="chief"
            className="button"
            onClick={() => window.tavik.meeting.dismissJoin(joinId)}
          >
            Dismiss
          </RegButton>
        </div>
      </section>
    )
  })
  return <div className={styles.cards}>{cards}</div>
}
