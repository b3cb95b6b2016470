/*
 * Draws the two ways in which a running task waits for its user: at a checkpoint, and in a pause
 * after a declined step or with a question. Going on passes through goOn, with the typed words or
 * without, while stopping is left to the caller. Neither part hides itself: each is drawn from the
 * run, where the checkpoint or pause is cleared.
 */
import { useState } from 'react'
import { RegButton, RegField } from '../../../../shared/index.ts'
import styles from './CuTaskCard.module.css'
import type { Run } from './runs.ts'
import { goOn } from './start.ts'

type Stop = () => Promise<void>

/** After so many steps or minutes, the user says whether it goes on. */
export function Checkpoint({ at, onStop }: { at: NonNullable<Run['checkpoint']>; onStop: Stop }) {
  // Continuing leaves the checkpoint in the run until the news comes that the task has resumed. A
  // grant of 10 reads “+10 MIN” for a wallclock checkpoint and “+10” for another kind.
  return (
    <div className={styles.waiting}>
      <p className={styles.notice}>
        <strong>{at.detail}</strong> — checkpoint, not the end.
      </p>
      <div className={styles.answers}>
        <RegButton
          regId="cuTask.continue"
          surface="cuTask"
          className="button primary"
          onClick={() => goOn(at.taskId)}
        >
          {`CONTINUE (+${at.grant}${at.kind === 'wallclock' ? ' MIN' : ''})`}
        </RegButton>
        <RegButton regId="cuTask.stop-2" surface="cuTask" className="button destructive" onClick={onStop}>
          STOP
        </RegButton>
      </div>
    </div>
  )
}

/** The user has declined a step and can say what to do instead, or is asked something. */
export function Pause({ after, onStop }: { after: NonNullable<Run['pause']>; onStop: Stop }) {
  const [text, setText] = useState('')
  // With a question, the notice and the placeholder ask for an answer. Without one, they speak of
  // the declined action.
  const { taskId, iterationN, actionType, question } = after
  const steer = async () => {
    // Blank text must stop here, because goOn takes an empty instruction as a wish to resume as it
    // is. The Enter key needs this check, since it gets past the disabled button.
    if (text.trim()) await goOn(taskId, text.trim())
  }
  return (
    <div className={styles.waiting}>
      <p className={styles.notice}>
        <strong className="caption">Paused — awaiting instructions</strong>{' '}
        {question ?? `(declined action #${iterationN}: ${actionType})`}
      </p>
      <div className={styles.answers}>
        <RegField
          regId="cuTask.tell-kaelo-what-to-do-instead"
          surface="cuTask"
          className="field"
          placeholder={question ? 'Answer Kaelo…' : 'Tell Kaelo what to do instead…'}
          value={text}
          onChange={event => setText(event.target.value)}
          onKeyDown={event => {
            // Other keys keep their usual effect in the field.
            if (event.key !== 'Enter') return
            // The message field gets the focus next, and would get the line break with it.
            event.preventDefault()
            // The handler can't wait for the promise, so it is dropped on purpose.
            void steer()
          }}
        />
        <RegButton
          regId="cuTask.steer"
          surface="cuTask"
          className="button"
          disabled={!text.trim()}
          onClick={steer}
        >
          STEER
        </RegButton>
      </div>
      <div className={styles.answers}>
        <RegButton
          regId="cuTask.resume-as-is"
          surface="cuTask"
          className="button"
          onClick={() => goOn(taskId)}
        >
          RESUME AS-IS
        </RegButton>
        <RegButton regId="cuTask.stop-3" surface="cuTask" className="button destructive" onClick={onStop}>
          STOP
        </RegButton>
      </div>
    </div>
  )
}
