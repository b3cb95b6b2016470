import { existsSync, statSync } from 'node:fs'
import { join } from 'node:path'
import type { MeetingRow } from '../../../contract/index.ts'
import { CUT_OFF, writeDownRest } from './endings.ts'
import { minutesBeside } from './files.ts'
import { getMeeting, keepUnshown, listUnended, updateMeeting } from './records.ts'
import { openScribe } from './scribe.ts'
import { removeCopies, removeSpeech, speechLeft } from './segments.ts'
import { localSttStatus } from './speechModel.ts'

/** Settles meetings that a crash has interrupted. Their end is the time at which the transcript was last written to. */
export function endInterruptedMeetings(): void {
  for (const { id, title, status, startedAt, endedAt, transcriptPath } of listUnended()) {
    const written = statSync(transcriptPath, { throwIfNoEntry: false })?.mtime.toISOString()
    const minutesPath = minutesBeside(transcriptPath)
    const hasMinutes = existsSync(minutesPath)
    const isKilled = status === 'recording'
    const ended = isKilled ? 'aborted' : 'error'
    updateMeeting(id, {
      status: ended,
      endedAt: endedAt ?? written ?? startedAt,
      minutesPath: hasMinutes ? minutesPath : null,
    })
    if (!hasMinutes)
      keepUnshown({ meetingId: id, status: ended, title, error: CUT_OFF[isKilled ? 'killed' : 'error'] })
  }
  writeDownLeft()
}

/** Goes on writing down what was said before the application ended. */
function writeDownLeft(): void {
  const { ready } = localSttStatus()
  for (const [id, segments] of speechLeft()) {
    removeCopies(segments)
    const meeting = getMeeting(id)
    if (meeting && existsSync(meeting.transcriptPath)) {
      // Without the speech model nothing can be written down, so the sound is kept for a later start.
      if (!ready) continue
      const { speech } = openScribe(meeting, { isShown: () => false })
      speech.resume(segments)
      void writeDownRest(meeting, speech)
    } else if (meeting ? isGone(meeting) : segments.every(isGone)) {
      // If there is a transcript but no such meeting here, the sound belongs to another workspace and waits until that
      // is opened.
      removeSpeech(id)
    }
  }
}

/** Whether a transcript was deleted. The drive that holds the workspace may only be missing for now. */
const isGone = ({ transcriptPath }: Pick<MeetingRow, 'transcriptPath'>) =>
  !existsSync(transcriptPath) && existsSync(join(transcriptPath, '../..'))
