/*
 * Draws the entries of one conversation from its record in the `conversations` store, with the
 * message that waits as `next` below them. Scrolling drives how much is held: near the start
 * earlier entries are read, and at the end they are forgotten again. Both go to the store by id,
 * and the panel draws what comes back through useRecord. The offers below the entries appear only
 * while no turn is running.
 */
import { useEffect, useRef } from 'react'
import { useReadingPlace } from '../../../shared/conversation/useReadingPlace.ts'
import { ErrorLine, RegButton } from '../../../shared/index.ts'
import { HrOffer } from '../onboardingDialogs/HrOffer.tsx'
import styles from './ChiefPanel.module.css'
import { EntryRow } from './said/EntryRow.tsx'
import { GoOn } from './said/GoOn.tsx'
import { NextRow } from './said/NextRow.tsx'
import { SendAgain } from './said/SendAgain.tsx'
import { TrustOffer } from './said/TrustOffer.tsx'
import { conversations, newConversation } from './talk/conversations.ts'
import { forgetEarlier, readEarlier } from './talk/history.ts'

interface ChiefPanelProps {
  conversation: string
  /**
   * Chat mounts a panel for each open tab. The inactive ones are hidden and leave out the HR
   * offer, the trust offer and the "Latest" button, whose regId is the same in every panel and so
   * may be drawn only once.
   */
  isActive: boolean
}

/** What was said in one conversation. */
export function ChiefPanel({ conversation: id, isActive }: ChiefPanelProps) {
  // Until the store has a record for this id, the panel draws a new conversation, so the fields
  // below can be read without checks.
  const conversation = conversations.useRecord(id) ?? newConversation
  const { entries, turns, isReading, hasEarlier, error, next } = conversation
  const scroller = useRef<HTMLDivElement>(null)
  const { isAway, goToEnd, handlers } = useReadingPlace(scroller, {
    first: entries[0]?.id,
    // While an error stands, scrolling doesn't read again, or each move near the start could
    // repeat the failed request. "Try again" calls readEarlier itself.
    onNearStart: () => hasEarlier && !error && readEarlier(id),
    onEnd: () => forgetEarlier(id),
  })

  // After the user has sent a message, the end is shown, so that they see it.
  const turn = turns.at(-1)
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each message
  useEffect(() => {
    // Also runs when the last turn ends or `next` is cleared. If neither is left the view stays,
    // so a user who is reading further up isn't moved.
    if (turn || next) goToEnd()
  }, [turn, next])

  // Undefined for an empty conversation, which keeps SendAgain and GoOn away, as both need an
  // entry to work from.
  const last = entries.at(-1)
  return (
    <div className={styles.panel} hidden={!isActive}>
      {/* biome-ignore lint/a11y/noNoninteractiveTabindex: a list that scrolls has to be reached by keyboard */}
      <div ref={scroller} className={styles.scroller} tabIndex={0} {...handlers}>
        <div className={styles.content}>
          {error && (
            <div className={styles.error}>
              <ErrorLine>{error}</ErrorLine>
              <RegButton
                regId={`chief.read-again.${id}`}
                surface="chief"
                className="button small"
                onClick={() => readEarlier(id)}
              >
                Try again
              </RegButton>
            </div>
          )}
          {entries.length === 0 && !isReading && !error && (
            <div className={styles.aside}>
              <p className="empty">Ask Kaelo anything about your work, or say what should be done.</p>
              {isActive && (
                <HrOffer surface="chief" className={styles.hr}>
                  There is no HR agent yet. It looks after the others and reports through Kaelo.
                </HrOffer>
              )}
            </div>
          )}
          <ol className={`plain ${styles.entries}`}>
            {entries.map((entry, index) => (
              <EntryRow key={entry.id} entry={entry} before={entries[index - 1]?.at} conversation={id} />
            ))}
            {next !== null && <NextRow text={next} conversation={id} />}
          </ol>
          {last && turns.length === 0 && <SendAgain last={last} conversation={id} />}
          {last && turns.length === 0 && <GoOn last={last} conversation={id} />}
          {isActive && turns.length === 0 && entries.length > 0 && <TrustOffer />}
        </div>
      </div>
      {isActive && (
        <RegButton
          regId="chief.ctrl"
          surface="chief"
          label="Go to the latest message"
          className={`button small ${styles.latest}`}
          data-away={isAway || undefined}
          onClick={goToEnd}
        >
          Latest
        </RegButton>
      )}
    </div>
  )
}
