/*
 * Shows the entries of a session and, below them, the reply that is being written. Both come from
 * one hook, while another supplies the handlers for the scrolling section. Finished entries pass
 * through memoised components in groups, and the live text is drawn apart from them. Proposals and
 * tasks are displayed with a pointer to the main window, where they are decided.
 */
import { memo, type ReactNode, useRef } from 'react'
import { ChiefWords } from '../../shared/conversation/ChiefWords.tsx'
import { type Entry, isWaiting, type Proposal, type Said } from '../../shared/conversation/entry.ts'
import { Outcome } from '../../shared/conversation/Outcome.tsx'
import { useReadingPlace } from '../../shared/conversation/useReadingPlace.ts'
import { Details } from '../../shared/details/Details.tsx'
import styles from './TranscriptZone.module.css'
import { type Transcript, useTranscript } from './useTranscript.ts'

const DEFAULT_PIN_THRESHOLD_PX = 48

/** The conversation of the main window, for reading along. */
export function TranscriptZone({ sessionId }: { sessionId: string | null }) {
  const { entries, live, fresh } = useTranscript(sessionId)
  const scroller = useRef<HTMLElement>(null)
  const { handlers } = useReadingPlace(scroller, {
    first: entries[0]?.id,
    slack: DEFAULT_PIN_THRESHOLD_PX,
  })
  // A reply of nothing but white space doesn't count yet, so no empty line appears for it and the
  // waiting message can stay.
  const isWriting = Boolean(live?.text.trim())
  return (
    <section ref={scroller} className={styles.transcript} aria-label="Transcript" {...handlers}>
      <div>
        <Entries entries={entries} fresh={fresh} />
        {live && isWriting && (
          <ol className="plain">
            <Line who="KAELO" isLive>
              <ChiefWords said={{ text: live.text }} live={{ text: live.text, actions: [] }} />
            </Line>
          </ol>
        )}
      </div>
      {entries.length === 0 && !isWriting && <p className="empty">Waiting for the next exchange…</p>}
    </section>
  )
}

/** How many entries form a group. The browser lays out only groups that are in sight. */
const GROUP = 40

/** Drawn separately from the reply that is being written, so that a change there doesn't draw all entries again. */
const Entries = memo(function Entries({ entries, fresh }: Pick<Transcript, 'entries' | 'fresh'>) {
  // An entry is fresh only while it is also the last one; as soon as another follows, the flag
  // goes off.
  const last = entries.at(-1)?.id
  // With 90 entries this makes three lists, of 40, 40 and 10.
  return Array.from({ length: Math.ceil(entries.length / GROUP) }, (_, group) => (
    // biome-ignore lint/suspicious/noArrayIndexKey: entries only follow each other
    <ol key={group} className="plain">
      {entries.slice(group * GROUP, (group + 1) * GROUP).map(entry => (
        <EntryLine key={entry.id} entry={entry} isFresh={entry.id === fresh && fresh === last} />
      ))}
    </ol>
  ))
})

/**
 * Drawn again only if the entry object or isFresh changes. A changed entry must therefore arrive
 * as a new object, since one altered in place would keep its old look.
 */
const EntryLine = memo(function EntryLine({ entry, isFresh }: { entry: Entry; isFresh: boolean }) {
  // The author decides the form: null is an event without a speaker, 'user' is the user's own
  // text, and what remains is the chief's.
  if (entry.by === null) {
    return (
      <li className={styles.event}>
        <Outcome {...entry} />
      </li>
    )
  }
  // With dir="auto" the browser takes the direction from the text, so right-to-left scripts are
  // laid out properly.
  if (entry.by === 'user') {
    return (
      <Line who="YOU">
        <p className={styles.own} dir="auto">
          {entry.text}
        </p>
      </Line>
    )
  }
  return (
    <Line who="KAELO" mark={entry.mark}>
      <ChiefWords said={entry} isFresh={isFresh} />
      {entry.proposal && <Question proposal={entry.proposal} />}
      {entry.task && (
        <div className={styles.question} data-open={isWaiting(entry) || undefined}>
          <p className="title">{entry.task.proposal.goal}</p>
          <p className="second">Its card is in the main window.</p>
        </div>
      )}
    </Line>
  )
})

interface LineProps {
  who: string
  isLive?: boolean
  mark?: Said['mark']
  children: ReactNode
}

function Line({ who, isLive, mark, children }: LineProps) {
  return (
    <li className={styles.line} data-live={isLive}>
      <span className={`caption ${styles.who}`}>
        {who}
        {mark && <span className={styles.mark}>{mark}</span>}
      </span>
      {children}
    </li>
  )
}

/** An action for which the chief needs the user's approval. They can only give it in the main window. */
function Question({ proposal }: { proposal: Proposal }) {
  // The token tells whether the question is open. With one, the box is marked and says where to
  // answer; without one, the title and details remain as a record.
  const { title, details, token } = proposal
  return (
    <div className={styles.question} data-open={token !== undefined || undefined}>
      <p className="title">{title}</p>
      <Details regId={`cockpit.detail.${proposal.id}`} surface="cockpit" details={details ?? []} />
      {token !== undefined && <p className="second">Waits for your answer in the main window.</p>}
    </div>
  )
}
