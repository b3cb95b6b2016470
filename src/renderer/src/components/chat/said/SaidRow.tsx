/*
 * Draws one message of the conversation, the user's as plain text and the chief's with whatever
 * came with it: a brief, a proposal, a task on the screen, a meeting, or cards for its answer.
 * Both kinds share Row, which supplies the gutter with speaker and time. A reply still being
 * written also reads its live record, from which its words are drawn and from which follows
 * whether a note about the wait is due.
 */
import { type ReactNode, useEffect, useState } from 'react'
import { ChiefWords } from '../../../../shared/conversation/ChiefWords.tsx'
import type { Said } from '../../../../shared/conversation/entry.ts'
import { inFull, timeOf } from '../../../lib/wording.ts'
import { MeetingEnd } from '../../meeting/MeetingEnd.tsx'
import { cards } from '../cards.ts'
import { CuTaskCard } from '../screenTask/CuTaskCard.tsx'
import { lives } from '../talk/conversations.ts'
import { noteMeetingSettled } from '../talk/meetingNews.ts'
import { ProposalCard } from './ProposalCard.tsx'
import styles from './Said.module.css'

interface SaidRowProps {
  said: Said
  conversation: string
}

/** What one of the two has said, with all that belongs to it. */
export function SaidRow({ said, conversation }: SaidRowProps) {
  // Subscribes to a live record only while the reply is live. The hook itself must run each time,
  // before the early return for the user's messages, so null stands for "none".
  const live = lives.useRecord(said.isLive ? said.id : null)
  const { text, proposal, task, meeting, brief, answer } = said
  if (said.by === 'user') {
    return (
      <Row said={said}>
        <p className={styles.own} dir="auto">
          {text}
        </p>
      </Row>
    )
  }

  // Silence is keyed by the length of the live text. When a reply grows from 0 to 12 characters,
  // React discards the old instance and mounts a new one, which hides the note and restarts its
  // wait. A running action removes it, so the wait begins anew once no action runs.
  return (
    <Row said={said}>
      <ChiefWords said={said} live={live} />
      {live && !live.actions.some(({ isRunning }) => isRunning) && <Silence key={live.text.length} />}
      {brief && (
        <p className={styles.brief} dir="auto">
          {brief}
        </p>
      )}
      {proposal && <ProposalCard conversation={conversation} entryId={said.id} proposal={proposal} />}
      {task && <CuTaskCard conversation={conversation} task={task} />}
      {meeting && (
        <MeetingEnd
          {...meeting}
          onSettle={outcome => noteMeetingSettled(conversation, said.id, meeting, outcome)}
        />
      )}
      {answer && cards.map(Card => <Card key={Card.name} answer={answer} conversation={conversation} />)}
    </Row>
  )
}

const LONG_MS = 10_000

/** Says that all is well while nothing comes. */
function Silence() {
  const [isLong, setLong] = useState(false)
  useEffect(() => {
    // The third argument is handed to setLong, so the timer sets true after ten seconds.
    const timer = setTimeout(setLong, LONG_MS, true)
    return () => clearTimeout(timer)
  }, [])
  return (
    isLong && (
      <p className={`second ${styles.note}`}>
        Waiting for the model. One that runs on this computer can take minutes.
      </p>
    )
  )
}

/** Says who spoke and when, and marks a reply that has changed nothing. */
function Row({ said: { by, at, isLive, mark }, children }: { said: Said; children: ReactNode }) {
  return (
    <li className={styles.row} data-by={by} data-live={isLive || undefined}>
      <div className={styles.gutter}>
        <span className={`caption ${styles.who}`}>{by === 'user' ? 'You' : 'Kaelo'}</span>
        <time className="value" dateTime={at} title={inFull(at)}>
          {isLive ? 'now' : timeOf(at)}
        </time>
        {mark && <span className={styles.mark}>{mark}</span>}
      </div>
      <div className={styles.said}>{children}</div>
    </li>
  )
}
