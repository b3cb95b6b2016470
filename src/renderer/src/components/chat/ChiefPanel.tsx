import { useEffect, useRef } from 'react'
import { RegButton } from '../../../shared/index.ts'
import { ErrorLine } from '../settings/ErrorLine.tsx'
import styles from './ChiefPanel.module.css'
import { EntryRow } from './said/EntryRow.tsx'
import { TrustOffer } from './said/TrustOffer.tsx'
import { useReadingPlace } from './said/useReadingPlace.ts'
import { conversations, newConversation } from './talk/conversations.ts'
import { forgetEarlier, readEarlier } from './talk/history.ts'

interface ChiefPanelProps {
  conversation: string
  isActive: boolean
}

/** What was said in one conversation. */
export function ChiefPanel({ conversation: id, isActive }: ChiefPanelProps) {
  const conversation = conversations.useRecord(id) ?? newConversation
  const { entries, turns, isReading, hasEarlier, error, notice } = conversation
  const scroller = useRef<HTMLDivElement>(null)
  const { isAway, goToEnd, handlers } = useReadingPlace(scroller, {
    first: entries[0]?.id,
    onNearStart: () => hasEarlier && !error && readEarlier(id),
    onEnd: () => forgetEarlier(id),
  })

  // One's own message is always seen.
  const turn = turns.at(-1)
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each turn
  useEffect(() => {
    if (turn) goToEnd()
  }, [turn])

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
            <p className={`empty ${styles.aside}`}>
              Ask Kaelo anything about your work, or say what should be done.
            </p>
          )}
          <ol className={styles.entries} aria-live={isActive ? 'polite' : 'off'}>
            {entries.map((entry, index) => (
              <EntryRow key={entry.id} entry={entry} before={entries[index - 1]?.at} conversation={id} />
            ))}
          </ol>
          {last?.by === 'user' && <p className={`second ${styles.aside}`}>There is no answer to this yet.</p>}
          {isActive && turns.length === 0 && entries.length > 0 && <TrustOffer />}
        </div>
      </div>
      {notice && (
        <p className={`second ${styles.notice}`} role="alert">
          {notice}
        </p>
      )}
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
