import { appendFileSync, readFileSync, rmSync, statSync, truncateSync } from 'node:fs'
import { dirname, join, resolve, sep } from 'node:path'
import { createFile, makeFolder, patiently, WORKSPACE_PATH } from '../../frame/storage/index.ts'
import { localMinute } from '../../frame/text/index.ts'

export const meetingsBaseDir = (): string => resolve(WORKSPACE_PATH, 'meetings')

export interface MeetingFiles {
  readonly dir: string
  readonly transcriptPath: string
  readonly minutesPath: string
}

/** Makes a folder of its own for a meeting, with the head of its transcript. A failure leaves nothing behind. */
export function createMeetingFiles(start: Date, title: string): MeetingFiles {
  makeFolder(meetingsBaseDir())
  const dir = newFolder(meetingDirFor(start, title))
  const transcriptPath = join(dir, 'transcript.md')
  try {
    createFile(transcriptPath, transcriptHead(start, title))
  } catch (error) {
    patiently(() => rmSync(dir, { recursive: true, force: true }))
    throw error
  }
  return { dir, transcriptPath, minutesPath: minutesBeside(transcriptPath) }
}

/** Where the minutes are, or will be once they are written. */
export const minutesBeside = (transcriptPath: string): string => join(dirname(transcriptPath), 'minutes.md')

const transcriptHead = (start: Date, title: string) =>
  `# ${title}\n\nStarted ${start.toISOString()} — transcribed on this machine (local whisper.cpp). Timestamped, not speaker-attributed.\n\n`

/** The folder for a meeting, such as "2026-03-04-0905-weekly-planning". */
export function meetingDirFor(start: Date, title: string): string {
  const stamp = localMinute(start).replace(' ', '-').replace(':', '')
  return join(meetingsBaseDir(), `${stamp}-${meetingSlug(title)}`)
}

export function meetingSlug(title: string): string {
  const words = title.toLowerCase().match(/[a-z0-9]+/g) ?? []
  return words.join('-').slice(0, 40).replace(/-$/, '') || 'meeting'
}

/** Another meeting of the same name can have begun in the same minute. */
function newFolder(wanted: string): string {
  let path = wanted
  for (let count = 2; !makeFolder(path); count++) path = `${wanted}-${count}`
  return path
}

/** The folder that is deleted with a meeting, or null where it isn't one of this workspace. */
export function ownFolder(transcriptPath: string): string | null {
  const dir = resolve(dirname(transcriptPath))
  return dir.startsWith(meetingsBaseDir() + sep) ? dir : null
}

/** As hours, minutes and seconds: "01:02:03". */
export function formatOffset(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000))
  return [seconds / 3600, (seconds / 60) % 60, seconds % 60]
    .map(part => String(Math.floor(part)).padStart(2, '0'))
    .join(':')
}

/** A transcript that grows line by line. What can't be written is kept, and follows with the next line. */
export function openTranscript(path: string) {
  let unwritten = ''
  return {
    add(offsetMs: number, text: string): void {
      unwritten += `[${formatOffset(offsetMs)}] ${text}\n`
    },
    write(): void {
      if (!unwritten) return
      const { size } = statSync(path, { throwIfNoEntry: false }) ?? { size: 0 }
      try {
        appendFileSync(path, unwritten)
        unwritten = ''
      } catch (error) {
        // On a full disk, half a line may have been written. It is taken out again.
        if (statSync(path, { throwIfNoEntry: false })) truncateSync(path, size)
        throw error
      }
    },
    read: (): string => readFileSync(path, 'utf8') + unwritten,
  }
}
