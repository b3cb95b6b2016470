/*
 * Closes the records of meetings that were still open when the app ended, leaves a message for the
 * user about those without minutes, and then removes leftover sound.
 */
import { existsSync, statSync } from 'node:fs'
import { minutesBeside } from './files.ts'
import { keepUnshown, listUnended, updateMeeting } from './records.ts'
import { removeSound } from './segments.ts'

const CUT_OFF = {
  aborted: 'DuvevOV ended in the middle of it. The transcript has what was written down until then.',
  error: 'DuvevOV ended while they were being written. The transcript is there.',
} as const

/** Ends what a crash has interrupted, when its transcript was last written to. */
export function endInterruptedMeetings(): void {
  for (const { id, title, status, startedAt, endedAt, transcriptPath } of listUnended()) {
    const written = statSync(transcriptPath, { throwIfNoEntry: false })?.mtime.toISOString()
    const minutesPath = minutesBeside(transcriptPath)
    const hasMinutes = existsSync(minutesPath)
    const ended = status === 'recording' ? 'aborted' : 'error'
    // An end already recorded wins, then the transcript's last change, then the start, which is
    // all that remains when the file is missing.
    updateMeeting(id, {
      status: ended,
      endedAt: endedAt ?? written ?? startedAt,
      minutesPath: hasMinutes ? minutesPath : null,
    })
    // Where the minutes file exists, the record gets its path and no message is kept.
    if (!hasMinutes) keepUnshown({ meetingId: id, status: ended, title, error: CUT_OFF[ended] })
  }
  removeSound()
}
