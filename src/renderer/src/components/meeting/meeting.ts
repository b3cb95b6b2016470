import type {
  MeetingAnnouncement,
  MeetingMode,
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
  isSpeechLeft: false,
  waitsFor: null,
}

/** The meeting of this moment. */
export const meeting = createValue(NONE)
export const lines = createValue<readonly TranscriptLine[]>([])
/** What keeps its words from being written down or kept, as a sentence. */
export const trouble = createValue<{ readonly what: string; readonly sentence: string } | null>(null)
/** Why the last question to Kaelo has no answer, as a sentence. */
export const unanswered = createValue<string | null>(null)
export const modelProgress = createValue<ModelProgress | null>(null)

export const isRecorded = (phase: MeetingPhase): boolean => phase !== 'idle' && phase !== 'processing'

const ears = createEars({
  said(wavB64, durationMs, isForKaelo) {
    const end = Date.now() - (meeting.get().startedAt ?? 0)
    const { segment, question } = window.tavik.meeting
    const tell = isForKaelo ? question : segment
    tell(wavB64, Math.max(0, end - durationMs), end)
  },
  speaks(isSpeech) {
    if (isSpeech) window.tavik.meeting.speechStart()
    else window.tavik.meeting.speechEnd()
  },
  called: callKaelo,
  hasMicrophone: isThere => window.tavik.meeting.microphone(isThere),
  isSpeaking: () => meeting.get().phase === 'speakingReply',
})

/** What is said next is a question to Kaelo. It takes one at a time. */
export function callKaelo(): void {
  if (meeting.get().phase !== 'recording') return
  ears.turnToKaelo()
  window.tavik.meeting.called()
}

const REFUSALS = {
  LOCAL_STT_NOT_INSTALLED: 'The speech model isn’t there any more. Download it again.',
  MEETING_ALREADY_LIVE: 'Another meeting is still being recorded.',
  MEETING_FILES_FAILED:
    'The meeting’s folder can’t be created, so nothing is recorded. Check that there is room on the disk.',
  MEETING_ROW_FAILED:
    'The meeting can’t be entered into the workspace, so nothing is recorded. Check that there is room on the disk.',
} as const

/** Where the others aren't recorded, the microphone may hear them from loudspeakers. */
const cancelEcho = (mode: MeetingMode | null | undefined, withOthers: boolean | undefined) =>
  ears.cancelEcho(mode !== 'virtual' || (withOthers ? 'all' : false))

const HEADPHONES = 'Use headphones: what loudspeakers play of the others also appears as yours.'

/** Records from now on. Without a microphone, nothing begins. */
export async function startMeeting(options: MeetingOptions): Promise<OkResult> {
  cancelEcho(options.mode, options.withOthers)
  // The user can have thought better of it while the system asked for the microphone.
  if (!(await ears.open())) return { ok: true }
  const answer = await window.tavik.meeting.start(options)
  if (answer.ok) {
    if (ears.isEchoLeft()) remark(HEADPHONES)
    return answer
  }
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
    unanswered.set(null)
  }
  // The next question is a new beginning.
  if (next.phase === 'awaitingQuestion') unanswered.set(null)
  meeting.set(next)
}

const TROUBLES = ['transcription-failed', 'transcript-unsaved', 'meeting-audio-lost']
const SENTENCES: Readonly<Partial<Record<MeetingAnnouncement, string>>> = {
  'invoke-timeout': 'Kaelo has understood no question. Call it again, then ask.',
}

/** The state and the meeting's end tell the rest. */
function announce(reason: MeetingAnnouncement): void {
  const [what = '', sentence = SENTENCES[reason]] = reason.split(/: (.*)/s)
  if (sentence && TROUBLES.includes(what)) trouble.set({ what, sentence })
  if (sentence && what.startsWith('invoke-')) unanswered.set(sentence)
  if (sentence && what === 'names-missing') remark(`Nobody’s name is known. ${sentence}`)
  if (what === 'transcript-saved' && trouble.get()?.what === 'transcript-unsaved') trouble.set(null)
}

/** Who speaks stands in brackets before the words. */
const SPEAKERS: readonly (readonly [RegExp, string])[] = [
  [/^(?:\[You\] )?\[invocation\] /, 'You, to Kaelo'],
  [/^\[Kaelo\] /, 'Kaelo'],
  [/^\[You\] /, 'You'],
  [/^\[Meeting · maybe: ([^\]]+)\] /, 'maybe $1'],
  [/^\[Meeting\] /, 'Someone in the call'],
]

/** Whose words a line holds, if that is known, and the words alone. */
export function wordsIn(line: string): { readonly who: string | undefined; readonly text: string } {
  const [mark, who] = SPEAKERS.find(([known]) => known.test(line)) ?? []
  const [head = ''] = mark?.exec(line) ?? []
  return { who: mark && who && head.replace(mark, who), text: line.slice(head.length) }
}

/** What nobody has said stands in brackets, alone. */
export const isRemark = (line: string): boolean => /^\[[^\]]*\]$/.test(wordsIn(line).text)

/** Tells the user something once, among the lines. */
const remark = (sentence: string) =>
  addLine({ offsetMs: Date.now() - (meeting.get().startedAt ?? 0), line: `[${sentence}]` })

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
  tavik.meeting.onCaptureStop(() => {
    ears.close()
    tavik.meeting.captureStopped()
  })
  tavik.meeting.onCaptureRestart(({ echoCancellation }) => ears.cancelEcho(echoCancellation))
  tavik.meeting.onWindowClosed(() => meeting.set({ ...meeting.get(), windowClosed: true }))
  tavik.meeting.onWindowRestored(() => meeting.set({ ...meeting.get(), windowClosed: false }))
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
  if (!isRecorded(state.phase)) return
  cancelEcho(state.mode, state.hearsCall)
  await ears.keepOpen()
}
