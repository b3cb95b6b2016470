import { existsSync, statSync } from 'node:fs'
import { minutesBeside } from './files.ts'
import { listUnended, updateMeeting } from './records.ts'
import { removeSound } from './segments.ts'

/** Ends what a crash has interrupted, when its transcript was last written to. */
export function endInterruptedMeetings(): void {
  for (const { id, status, startedAt, endedAt, transcriptPath } of listUnended()) {
    const written = statSync(transcriptPath, { throwIfNoEntry: false })?.mtime.toISOString()
    const minutesPath = minutesBeside(transcriptPath)
    updateMeeting(id, {
      status: status === 'recording' ? 'aborted' : 'error',
      endedAt: endedAt ?? written ?? startedAt,
      minutesPath: existsSync(minutesPath) ? minutesPath : null,
    })
  }
  removeSound()
}
