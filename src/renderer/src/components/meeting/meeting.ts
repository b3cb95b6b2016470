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
  hearsEcho: false,
  isSpeechLeft: false,
  waitsFor: null,
}

/** The state of the present meeting. */
export const meeting = createValue(NONE)
export const lines = createValue<readonly TranscriptLine[]>([])
/** What keeps the meeting from being written down or stored, with a sentence for the user. */
export const trouble = createValue<{ readonly what: string; readonly sentence: string } | null>(null)
/** Why the last question to Kaelo wasn't answered, as a sentence. */
export const unanswered = createValue<string | null>(null)
/** Whether the computer was asleep since the meeting began, and nobody has said that it goes on. */
export const hasSlept = createValue(false)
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

/** Treats the next words as a question to Kaelo, unless it is busy with one. */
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

/**
 * Chooses how echo is removed. If the others in a call aren't recorded separately, the microphone has to hear them from
 * the loudspeakers.
 */
const cancelEcho = (mode: MeetingMode | null | undefined, withOthers: boolean | undefined) =>
  ears.cancelEcho(mode !== 'virtual' || (withOthers ? 'all' : false))

const HEADPHONES = 'Use headphones: what loudspeakers play of the others also appears as yours.'

/** Starts to record a meeting. Without a microphone, it doesn't begin. */
export async function startMeeting(options: MeetingOptions): Promise<OkResult> {
  cancelEcho(options.mode, options.withOthers)
  // The user can have cancelled while the system asked for the microphone.
  if (!(await ears.open())) return { ok: true }
  const answer = await window.tavik.meeting.start(options)
  if (answer.ok) {
    if (ears.isEchoLeft()) remark(HEADPHONES)
    return answer
  }
  giveUpStart()
  return { ok: false, error: answer.reason ?? REFUSALS[answer.error] }
}

/** Closes the microphone after a cancelled start. If the meeting has begun, it stays open. */
export function giveUpStart(): void {
  if (!isRecorded(meeting.get().phase)) ears.close()
}

export async function stopMeeting(): Promise<void> {
  // This sends the last words, which have to arrive before the meeting's end.
  ears.close()
  await window.tavik.meeting.stop()
}

function enter(next: MeetingSnapshot): void {
  if (next.meetingId !== meeting.get().meetingId) {
    lines.set([])
    trouble.set(null)
    unanswered.set(null)
    hasSlept.set(false)
  }
  // A new question begins, so the failure of the last one is over.
  if (next.phase === 'awaitingQuestion') unanswered.set(null)
  meeting.set(next)
}

const TROUBLES = ['transcription-failed', 'transcript-unsaved', 'meeting-audio-lost']
const SENTENCES: Readonly<Partial<Record<MeetingAnnouncement, string>>> = {
  'invoke-timeout': 'Kaelo has understood no question. Call it again, then ask.',
}

/** Shows the failures that the main process reports. All else can be seen in the meeting's state. */
function announce(reason: MeetingAnnouncement): void {
  const [what = '', sentence = SENTENCES[reason]] = reason.split(/: (.*)/s)
  if (sentence && TROUBLES.includes(what)) trouble.set({ what, sentence })
  if (sentence && what.startsWith('invoke-')) unanswered.set(sentence)
  if (sentence && what === 'names-missing') remark(`Nobody’s name is known. ${sentence}`)
  if (what === 'transcript-saved' && trouble.get()?.what === 'transcript-unsaved') trouble.set(null)
}

/** Marks at the beginning of a line, and the speakers that they stand for. */
const SPEAKERS: readonly (readonly [RegExp, string])[] = [
  [/^(?:\[You\] )?\[invocation\] /, 'You, to Kaelo'],
  [/^\[Kaelo(?: · unspoken)?\] /, 'Kaelo'],
  [/^\[You\] /, 'You'],
  [/^\[Meeting · maybe: ([^\]]+)\] /, 'maybe $1'],
  [/^\[Meeting\] /, 'Someone in the call'],
]

/** Splits a line into its speaker, if that is known, and the words. */
export function splitSpeaker(line: string): { readonly who: string | undefined; readonly text: string } {
  const [mark, who] = SPEAKERS.find(([known]) => known.test(line)) ?? []
  const [head = ''] = mark?.exec(line) ?? []
  return { who: mark && who && head.replace(mark, who), text: line.slice(head.length) }
}

/** Whether a line is a remark that nobody has said. Remarks stand alone in brackets. */
export const isRemark = (line: string): boolean => /^\[[^\]]*\]$/.test(splitSpeaker(line).text)

/** Adds a remark for the user to the meeting's lines. */
const remark = (sentence: string) =>
  addLine({ offsetMs: Date.now() - (meeting.get().startedAt ?? 0), line: `[${sentence}]` })

function addLine(next: TranscriptLine): void {
  lines.set([...lines.get(), next])
  if (trouble.get()?.what === 'transcription-failed' && !isRemark(next.line)) trouble.set(null)
}

/** Follows the present meeting, and records when the main process says so. Answers a function that ends this. */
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
  tavik.meeting.onWoken(() => hasSlept.set(true))
  tavik.meeting.onModelProgress(modelProgress.set)
  goOn().catch(error => console.error('[Meeting] Its state could not be read:', error))
  window.addEventListener('pagehide', ears.close)
  return () => {
    window.removeEventListener('pagehide', ears.close)
    ears.close()
  }
}

/** Goes on with a meeting that is under way, after the page was loaded again. */
async function goOn(): Promise<void> {
  const state = await window.tavik.meeting.state()
  if (state.phase === 'idle') return
  enter(state)
  lines.set(await window.tavik.meeting.lines())
  if (!isRecorded(state.phase)) return
  cancelEcho(state.mode, state.hearsCall)
  await ears.keepOpen()
}
