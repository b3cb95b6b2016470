import { memo } from 'react'
import type { MeetingPhase, MeetingSnapshot, TranscriptLine } from '../../../../contract/index.ts'
import { ErrorLine, Icon, RegButton, StateGlyph, WAKE_PHRASE } from '../../../shared/index.ts'
import { clock } from '../controls/Elapsed.tsx'
import { deafness, hearsCalls, isSomebodySpeaking, loudness } from './ears.ts'
import styles from './Meeting.module.css'
import {
  callKaelo,
  hasSlept,
  isRecorded,
  isRemark,
  lines,
  meeting,
  splitSpeaker,
  stopMeeting,
  trouble,
  unanswered,
} from './meeting.ts'

/** The words of the meeting, for reading along. */
export function Transcript() {
  const all = lines.useValue()
  return (
    // biome-ignore lint/a11y/noNoninteractiveTabindex: a list that scrolls has to be reached by keyboard
    <div className={styles.scroller} tabIndex={0}>
      <ol className={`plain ${styles.lines}`} aria-label="What has been said">
        {all.map((line, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: lines only follow each other
          <Line key={index} {...line} />
        ))}
        <ToCome isFirst={all.length === 0} />
      </ol>
    </div>
  )
}

const Line = memo(function Line({ offsetMs, line }: TranscriptLine) {
  const { who, text } = splitSpeaker(line)
  return (
    <li className={styles.line} data-remark={isRemark(line) || undefined}>
      <span className={`value ${styles.at}`}>{clock(offsetMs)}</span>
      <span>
        {who && (
          <span className={styles.who} data-user={/^(You|Kaelo)/.test(who) || undefined} dir="auto">
            {who}
          </span>
        )}
        <span dir="auto">{text}</span>
      </span>
    </li>
  )
})

/** Stands where the next line will appear. */
function ToCome({ isFirst }: { isFirst: boolean }) {
  const { phase } = meeting.useValue()
  const isSpeech = isSomebodySpeaking.useValue()
  if (!isRecorded(phase) || (!isSpeech && !isFirst)) return null
  return (
    <li className={styles.line} data-remark>
      <span className={styles.at} />
      {isSpeech ? 'The text follows at the next pause.' : 'What is said becomes text here, on this computer.'}
    </li>
  )
}

const DOING: Readonly<Partial<Record<MeetingPhase, string>>> = {
  awaitingQuestion: 'What do you want to know?',
  awaitingReply: 'Kaelo thinks …',
}

const doingIn = ({ phase, hearsEcho }: MeetingSnapshot): string | undefined =>
  phase === 'speakingReply'
    ? `Kaelo speaks. ${hearsEcho ? 'Press Escape to silence it' : 'Talk to cut in'}`
    : DOING[phase]

/** Stands in place of the message field, and says what Kaelo does in the meeting. */
export function MeetingFoot() {
  const now = meeting.useValue()
  const { phase, windowClosed, isSpeechLeft, waitsFor } = now
  const deaf = deafness.useValue()
  const failure = trouble.useValue()
  const wasAsleep = hasSlept.useValue()
  const canBeCalled = hearsCalls.useValue()
  const waiting = canBeCalled ? `Say “${WAKE_PHRASE}” to ask about the meeting` : 'Kaelo writes it down'
  return (
    <div className={styles.foot}>
      <ErrorLine>{deaf ?? failure?.sentence}</ErrorLine>
      <ErrorLine>{unanswered.useValue()}</ErrorLine>
      {waitsFor && (
        <p className={styles.over} role="status">
          {waitsFor}
        </p>
      )}
      {(wasAsleep || windowClosed) && isRecorded(phase) && <IsOver wasAsleep={wasAsleep} />}
      {isRecorded(phase) ? (
        <p className={styles.doing} data-recording>
          <Icon name="microphone" />
          <span role="status">{deaf ? 'Kaelo hears nothing' : (doingIn(now) ?? waiting)}</span>
          {!deaf && phase === 'recording' && !canBeCalled && (
            <RegButton regId="chief.meeting-ask" surface="chief" className="button small" onClick={callKaelo}>
              Ask Kaelo
            </RegButton>
          )}
          {!deaf && <Loudness />}
        </p>
      ) : (
        <p className={styles.doing} role="status">
          <StateGlyph state="running" />
          {isSpeechLeft ? 'What was said last is still being written down …' : 'Kaelo writes the minutes …'}
        </p>
      )}
    </div>
  )
}

/**
 * Asks whether the meeting is over. The browser may only show another page, and a computer may only have been carried
 * to another room, so this can't be known.
 */
function IsOver({ wasAsleep }: { wasAsleep: boolean }) {
  return (
    <p className={styles.over} role="status">
      {wasAsleep ? 'The computer was asleep.' : 'The call’s window isn’t in sight.'} Is the meeting over?
      <RegButton regId="chief.meeting-over" surface="chief" className="button small" onClick={stopMeeting}>
        Stop the recording
      </RegButton>
      {wasAsleep && (
        <RegButton
          regId="chief.meeting-goes-on"
          surface="chief"
          className="button small"
          onClick={() => hasSlept.set(false)}
        >
          It goes on
        </RegButton>
      )}
    </p>
  )
}

/** Shows how loud it is, so that one sees that something is heard. */
function Loudness() {
  const levels = loudness.useValue()
  return (
    <span className={styles.levels} aria-hidden="true">
      {levels.map((level, index) => (
        // biome-ignore lint/suspicious/noArrayIndexKey: a bar has no other identity than its place
        <i key={index} style={{ height: `${Math.round(3 + 15 * level)}px` }} />
      ))}
    </span>
  )
}
