import { RegButton } from '../../../shared/index.ts'
import { Elapsed } from '../controls/Elapsed.tsx'
import { deafness } from './ears.ts'
import styles from './Meeting.module.css'
import { isRecorded, meeting, stopMeeting, trouble } from './meeting.ts'

/** Says in every view that a meeting is being recorded, and lets the user end it. */
export function MeetingSign() {
  const { phase, startedAt, warned } = meeting.useValue()
  const deaf = deafness.useValue()
  const failure = trouble.useValue()
  if (!isRecorded(phase) || startedAt === null) return null
  // Only the first sentence fits here. The rest says what to do, and stands beside the meeting's text.
  const [notHeard] = deaf?.split('. ') ?? []
  const notKept =
    failure && (failure.what === 'transcript-unsaved' ? 'Text isn’t saved' : 'Words are missing')
  return (
    <div className={styles.sign} data-recording title={deaf ?? failure?.sentence}>
      <span role="status">{notHeard ?? notKept ?? (warned ? 'Recording until 3:00:00' : 'Recording')}</span>
      <span className={styles.time}>
        <Elapsed since={new Date(startedAt).toISOString()} />
      </span>
      <RegButton
        regId="chief.meeting-stop"
        surface="app"
        label="Stop the recording"
        title="Stop the recording. Then Kaelo writes the minutes."
        className="button small"
        onClick={stopMeeting}
      >
        Stop
      </RegButton>
    </div>
  )
}
