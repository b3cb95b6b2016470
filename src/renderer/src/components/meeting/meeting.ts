import type {
  MeetingAnnouncement,
  MeetingOptions,
  MeetingPhase,
  MeetingSnapshot,
  ModelProgress,
  OkResult,
  TranscriptLine,
} from '../../../../contract/index.ts'
import { createValue } from '../../lib/value.ts'
import { createEars } from './ears.ts'

const NONE: MeetingSnapshot = {
  phase: 'idle',
  meetingId: null,
  title: '',
  startedAt: null,
  warned: false,
  windowClosed: false,
  mode: null,
  appId: null,
  hearsCall: false,
}

/** The meeting of this moment. */
export const meeting = createValue(NONE)
export const lines = createValue<readonly TranscriptLine[]>([])
/** What keeps its words from being written down or kept, as a sentence. */
export const trouble = createValue<{ readonly what: string; readonly sentence: string } | null>(null)
export const modelProgress = createValue<ModelProgress | null>(null)

export const isRecorded = (phase: MeetingPhase): boolean => phase !== 'idle' && phase !== 'processing'

const ears = createEars((wavB64, durationMs) => {
  const end = Date.now() - (meeting.get().startedAt ?? 0)
  window.tavik.meeting.segment(wavB64, Math.max(0, end - durationMs), end)
})

const REFUSALS = {
  LOCAL_STT_NOT_INSTALLED: 'The speech model isn’t there any more. Download it again.',
  MEETING_ALREADY_LIVE: 'Another meeting is still being recorded, or its minutes are being written.',
  MEETING_FILES_FAILED:
    'The meeting’s folder can’t be created, so nothing is recorded. Check that there is room on the disk.',
  MEETING_ROW_FAILED:
    'The meeting can’t be entered into the workspace, so nothing is recorded. Check that there is room on the disk.',
} as const

/** Records from now on. Without a microphone, nothing begins. */
export async function startMeeting(options: MeetingOptions): Promise<OkResult> {
  // The user can have thought better of it while the system asked for the microphone.
  if (!(await ears.open())) return { ok: true }
  const answer = await window.tavik.meeting.start(options)
  if (answer.ok) return answer
  giveUpStart()
  return { ok: false, error: answer.reason ?? REFUSALS[answer.error] }
}

/** Closes the microphone again, unless the meeting has begun. */
export function giveUpStart(): void {
  if (!isRecorded(meeting.get().phase)) ears.close()
}

export async function stopMeeting(): Promise<void> {
  // Its last words come before its end.
  ears.close()
  await window.tavik.meeting.stop()
}

function enter(next: MeetingSnapshot): void {
  if (next.meetingId !== meeting.get().meetingId) {
    lines.set([])
    trouble.set(null)
  }
  meeting.set(next)
}

/** The state and the meeting's end tell the rest. */
function announce(reason: MeetingAnnouncement): void {
  const [what, sentence] = reason.split(/: (.*)/s)
  if (sentence && (what === 'transcription-failed' || what === 'transcript-unsaved'))
    trouble.set({ what, sentence })
  if (what === 'transcript-saved' && trouble.get()?.what === 'transcript-unsaved') trouble.set(null)
}

/** What nobody has said stands in brackets. */
export const isRemark = (line: string): boolean => /^\[[^\]]*\]$/.test(line)

function addLine(next: TranscriptLine): void {
  lines.set([...lines.get(), next])
  if (trouble.get()?.what === 'transcription-failed' && !isRemark(next.line)) trouble.set(null)
}

/** Records for the main process, which decides when. Answers how to stop that. */
export function followMeeting(): () => void {
  const { tavik } = window
  tavik.meeting.onStateChanged(enter)
  tavik.meeting.onTranscriptLine(addLine)
  tavik.meeting.onAnnounce(({ reason }) => announce(reason))
  tavik.meeting.onCaptureStart(ears.keepOpen)
  tavik.meeting.onCaptureStop(ears.close)
  tavik.meeting.onModelProgress(modelProgress.set)
  goOn().catch(error => console.error('[Meeting] Its state could not be read:', error))
  window.addEventListener('pagehide', ears.close)
  return () => {
    window.removeEventListener('pagehide', ears.close)
    ears.close()
  }
}

/** The page can have been loaded anew in the middle of a meeting. */
async function goOn(): Promise<void> {
  const state = await window.tavik.meeting.state()
  if (state.phase === 'idle') return
  enter(state)
  lines.set(await window.tavik.meeting.lines())
  if (isRecorded(state.phase)) await ears.keepOpen()
}
