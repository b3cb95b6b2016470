/*
 * Lists the recorded meetings, with buttons to open or write the minutes, reveal a meeting or
 * delete it. The list is requested from the main process, and requested again after a deletion,
 * when the writing of minutes ends, and on REFRESH. A deletion first goes through the question
 * that the parent hands in as `ask`, whereas opening and revealing start at the click. Marks and
 * durations are worked out while drawing, so the duration of a running meeting moves on only when
 * the list is drawn again.
 */
import type { MeetingRow, OkResult } from '../../../../../../contract/index.ts'
import { STRANGERS } from '../../../../../../contract/workOf.ts'
import { ErrorLine, RegButton, useAction, useRequest } from '../../../../../shared/index.ts'
import { when } from '../../../../lib/wording.ts'
import { withFailureExplained } from '../../../meeting/explained.ts'
import { WriteMinutes } from '../../../meeting/WriteMinutes.tsx'
import type { useQuestion } from './useQuestion.tsx'
import styles from './Workspace.module.css'

/**
 * Looked up by `appId` in `markOf`, so a new app needs its name here too.
 */
const APPS = { meet: 'Meet', teams: 'Teams', zoom: 'Zoom' } as const

/**
 * A meeting that has minutes or is still being recorded gets OPEN MINUTES, which is disabled as
 * long as there is no `minutesPath`. The others get the button that writes them, shown as under
 * way while the status is `processing`.
 */
export function Meetings({ ask }: { ask: ReturnType<typeof useQuestion>[0] }) {
  const meetings = useRequest(() => window.tavik.meeting.list())
  // Takes a promise, not a function: the call has already been made by the click handler when
  // `run` gets it. Opening and revealing share this action, and so the one error line below the
  // list.
  const open = useAction((act: Promise<OkResult>) => withFailureExplained(act))

  const askToDelete = ({ id, title }: MeetingRow) =>
    ask({
      title: `Delete meeting "${title}"?`,
      text: (
        <>
          Its transcript and minutes files will be removed. <strong>This cannot be undone.</strong>
        </>
      ),
      action: 'Delete',
      // The answer is returned so that the question can show an error. Only a success loads the
      // list again, which takes the deleted row away.
      carryOut: async () => {
        const answer = await withFailureExplained(window.tavik.meeting.delete(id))
        if (answer.ok) await meetings.again()
        return answer
      },
    })

  return (
    <section className={styles.box} aria-label="Meetings">
      <header className={styles.name}>
        <h4 className="caption">MEETINGS</h4>
        <RegButton
          regId="settings.refresh-meetings"
          surface="settings"
          className="button small"
          onClick={() => meetings.again()}
        >
          REFRESH
        </RegButton>
      </header>
      {!meetings.value?.length && <p className="empty">No meetings recorded yet.</p>}
      <ul className={`plain ${styles.meetings}`}>
        {meetings.value?.map(meeting => (
          <li key={meeting.id} className={styles.entry}>
            <div className={styles.name}>
              <h5 className="title" data-tvk-work-of={STRANGERS}>
                {meeting.title}
              </h5>
              <span className="caption">{meeting.status}</span>
              <span className="value">{markOf(meeting)}</span>
              <span className="value">
                {when(meeting.startedAt)} · {durationOf(meeting)}
              </span>
            </div>
            <div className={styles.buttons}>
              {meeting.minutesPath || meeting.status === 'recording' ? (
                <RegButton
                  regId={`settings.meeting-open-minutes.${meeting.id}`}
                  surface="settings"
                  className="button small"
                  disabled={!meeting.minutesPath}
                  onClick={() => open.run(window.tavik.meeting.openMinutes(meeting.id))}
                >
                  OPEN MINUTES
                </RegButton>
              ) : (
                <WriteMinutes
                  meetingId={meeting.id}
                  surface="settings"
                  className="button small"
                  isUnderWay={meeting.status === 'processing'}
                  onEnd={meetings.again}
                />
              )}
              <RegButton
                regId={`settings.meeting-reveal.${meeting.id}`}
                surface="settings"
                className="button small"
                onClick={() => open.run(window.tavik.meeting.reveal(meeting.id))}
              >
                REVEAL
              </RegButton>
              <RegButton
                regId={`settings.meeting-delete.${meeting.id}`}
                surface="settings"
                className="button small destructive"
                onClick={() => askToDelete(meeting)}
              >
                DELETE
              </RegButton>
            </div>
          </li>
        ))}
      </ul>
      <ErrorLine>{open.error}</ErrorLine>
    </section>
  )
}

/**
 * Without a mode there is no mark at all. Any mode but `in-person` counts as virtual, with the app
 * added if it is known: `zoom` gives "▢ virtual · Zoom".
 */
function markOf({ mode, appId }: MeetingRow): string {
  if (mode === 'in-person') return '◉ in-person'
  if (!mode) return ''
  return appId ? `▢ virtual · ${APPS[appId]}` : '▢ virtual'
}

/** How long a meeting has lasted. One that is under way lasts until now. */
export function durationOf({ startedAt, endedAt }: Pick<MeetingRow, 'startedAt' | 'endedAt'>): string {
  const ms = (endedAt ? Date.parse(endedAt) : Date.now()) - Date.parse(startedAt)
  // Written as a negation to catch NaN too, which a date that can't be parsed leads to: `ms < 0`
  // would be false for it. A start that lies in the future also ends here.
  if (!(ms >= 0)) return '—'
  // Rounded before it is split into hours, so that 59.5 minutes become 60 and read "1h 0m", never
  // "60m". 125 minutes read "2h 5m", and less than half a minute "0m".
  const minutes = Math.round(ms / 60_000)
  return minutes < 60 ? `${minutes}m` : `${Math.floor(minutes / 60)}h ${minutes % 60}m`
}
