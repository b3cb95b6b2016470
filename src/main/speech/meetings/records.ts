/*
 * Keeps one row for each meeting, and in that row's `unshown` column the way the meeting ended,
 * for as long as the chat still has to show it. That column isn't among the fields declared for
 * the table, so it is written and read with SQL of its own.
 */
import type { MeetingDone, MeetingOptions, MeetingRow } from '../../../contract/index.ts'
import { db, table, value } from '../../frame/storage/index.ts'

const meetings = table<MeetingRow>('meetings', {
  id: value(),
  title: value(),
  startedAt: value(),
  endedAt: value(),
  status: value(),
  transcriptPath: value(),
  minutesPath: value(),
  mode: value(),
  appId: value(),
})

type NewMeeting = Pick<MeetingRow, 'id' | 'title' | 'startedAt' | 'transcriptPath'> &
  Pick<MeetingOptions, 'mode' | 'appId'>

/**
 * The row starts as 'recording', so `listUnended` finds it after a crash unless its status has
 * been changed by then.
 */
export const createMeeting = (meeting: NewMeeting): MeetingRow =>
  meetings.insert({ ...meeting, status: 'recording' })

export const getMeeting = (id: string): MeetingRow | null => meetings.get(id)

/** The latest start first. */
export const listMeetings = (): MeetingRow[] => meetings.all('ORDER BY started_at DESC')

/** Meetings that were still being recorded or written up when the application last ended. */
export const listUnended = (): MeetingRow[] => meetings.all(`WHERE status IN ('recording', 'processing')`)

export const updateMeeting = (id: string, patch: Partial<Omit<MeetingRow, 'id'>>): MeetingRow | null =>
  meetings.update(id, patch)

export const deleteMeetingRow = (id: string): boolean => meetings.remove(id)

/** The chat shows later how this meeting ended. */
export function keepUnshown(done: MeetingDone): void {
  // A later ending of the same meeting replaces the one kept before.
  db.run('UPDATE meetings SET unshown = ? WHERE id = ?', [JSON.stringify(done), done.meetingId])
}

export function forgetUnshown(id: string): void {
  db.run('UPDATE meetings SET unshown = NULL WHERE id = ?', [id])
}

/** The oldest first. Their files may have moved since. */
export const listUnshown = (): MeetingDone[] =>
  db
    .all<{ id: string; unshown: string }>(
      'SELECT id, unshown FROM meetings WHERE unshown IS NOT NULL ORDER BY ended_at',
    )
    .map(({ id, unshown }) => {
      const done: MeetingDone = JSON.parse(unshown)
      const { transcriptPath = null, minutesPath = null } = getMeeting(id) ?? {}
      // Only a finished meeting takes its paths from the row as it is now. If the kept ending had
      // no minutes, `minutesPath` stays empty, even where the row has one.
      return done.status === 'done'
        ? { ...done, transcriptPath, minutesPath: done.minutesPath && minutesPath }
        : done
    })
