import { messageOf } from '../../../shared/index.ts'
import { countClicks } from '../../../shared/orb/clicks.ts'
import {
  closeMicrophoneStream,
  LOST_UNSENT,
  openMicrophoneStream,
  showOpen,
  tellLevels,
  voiceMode,
  whenLost,
} from './microphone.ts'
import {
  dropRecordings,
  type Ears,
  keepUnsent,
  tellCockpit,
  transcribeRecording,
  unlessDropped,
  whileWanted,
} from './recordings.ts'
import { followSpeech, tellUserApart, WORD_SCORE } from './utterance.ts'

/** If the button is released sooner, it was only a click. */
const CLICK_MS = 250
const LONGEST_MS = 5 * 60_000
/** Shortcuts repeat while they are held. A press within this time after the last is such a repetition. */
const REPEAT_MS = 1000

const HOLD = 'Hold the button while you speak, and let go to send.'
const TOO_EARLY = 'The microphone has only just opened. Hold the button again, and speak once it is lit.'
const SILENCE = 'No speech was heard, so nothing was sent. Check that the right microphone is on.'
const LONG = 'The microphone has closed after five minutes, so nothing was sent yet.'

/** If no button is held, a pause of this length ends the recording, and it is sent. */
const PAUSE_MS = 1500
const SILENT_MS = 10_000

let ears: Ears = { say() {}, stop() {}, tell() {} }

/** Sets the part of the page that gets what the user says. */
export function hearFor(next: Ears): void {
  ears = next
}

export const tellUser = (notice: string): void => ears.tell(notice)

/** The part of the page that gets what the user says now. Its messages are also shown in the cockpit. */
export function currentEars(): Ears {
  const { say, stop, tell } = ears
  return {
    say,
    stop,
    tell(notice) {
      tell(notice)
      tellCockpit(notice)
    },
  }
}

/** How a recording has ended. "silent" means that probably nobody has spoken. */
type Ending = 'wanted' | 'dropped' | 'silent' | keyof typeof CUT_OFF

/**
 * Recordings that have ended too soon, with a sentence for each reason. The user decides whether they are sent, since
 * they may have wanted to say more.
 */
const CUT_OFF = { long: LONG, lost: LOST_UNSENT }

interface Talk {
  readonly since: number
  readonly ended: Promise<Ending>
  readonly end: (how: Ending) => void
}

/** The present recording, until the user ends it. */
let talk: Talk | null = null

export const isTalking = (): boolean => talk !== null

function end(how: Ending): void {
  talk?.end(how)
  talk = null
}

/** Begins to record. It ends with `endTalk` or, with `endsItself`, at a pause. */
export async function beginTalk(endsItself = false): Promise<void> {
  if (talk) return
  const { promise: ended, resolve } = Promise.withResolvers<Ending>()
  const mine: Talk = { since: performance.now(), ended, end: resolve }
  talk = mine
  const signal = whileWanted()
  // Remembered now, since the user can go to another conversation before there is a text.
  const heardBy = currentEars()
  heardBy.tell(null)
  try {
    const recording = await record(mine, endsItself)
    if (recording) await understand(recording, await ended, signal, heardBy)
  } catch (error) {
    if (!signal.aborted) heardBy.tell(messageOf(error))
  } finally {
    if (talk === mine) talk = null
    // The recording before may have left this to a press that was only a click.
    if (!talk) window.tavik.voice.pttState(false)
  }
}

/** Ends the recording, since the user has released the button. */
export function endTalk(): void {
  if (!talk) return
  const isClick = performance.now() - talk.since < CLICK_MS
  end(isClick ? 'dropped' : 'wanted')
  if (isClick) countClick()
}

/** Clicks mean the same as on the orb: one is for a conversation, and two for the cockpit. */
const countClick = countClicks(
  () => {
    if (voiceMode.get() === 'conversational') window.tavik.conversation.doorToggle()
    else ears.tell(HOLD)
  },
  () => window.tavik.overlay.toggleCockpit(),
)

/** Follows a button that is held in another window. Releasing it only ends a recording that was begun there. */
export function followHolds(): (isHeld: boolean) => void {
  let held: Talk | null = null
  return isHeld => {
    if (!isHeld) {
      if (held === talk) end('wanted')
      held = null
    } else if (!talk) {
      void beginTalk()
      held = talk
    }
  }
}

/** Closes the microphone and sends nothing. Earlier recordings that aren't text yet are dropped, too. */
export function dropTalk(): void {
  end('dropped')
  dropRecordings()
}

/**
 * Records with the system-wide shortcut. The system doesn't report when it is released, so the recording ends at a
 * pause or with the next press.
 */
export function followShortcut(): () => void {
  let last = Number.NEGATIVE_INFINITY
  return () => {
    const now = performance.now()
    const isSame = now - last < REPEAT_MS
    last = now
    if (isSame) return
    if (talk) end('wanted')
    else void beginTalk(true)
  }
}

async function record(mine: Talk, endsItself: boolean): Promise<Blob | null> {
  const { voice } = window.tavik
  const transcriber = await voice.canHear()
  if (!transcriber.ok) throw new Error(transcriber.error)
  const stream = await openMicrophoneStream(true, endsItself ? false : undefined)
  if (talk !== mine) {
    closeMicrophoneStream(stream)
    if ((await mine.ended) === 'wanted') throw new Error(TOO_EARLY)
    return null
  }
  const timer = setTimeout(() => mine.end('long'), LONGEST_MS)
  const hide = showOpen('Recording')
  const endLevels = tellLevels(stream)
  voice.pttState(true)
  whenLost(stream, () => mine.end('lost'))
  const pause = endsItself ? followPause(stream, mine.end) : null
  try {
    const recorder = new MediaRecorder(stream)
    const pieces: Blob[] = []
    recorder.ondataavailable = ({ data }) => pieces.push(data)
    const stopped = new Promise(resolve => {
      recorder.onstop = resolve
    })
    recorder.start()
    const how = await Promise.race([mine.ended, ...(pause ? [pause.failed] : [])])
    if (talk === mine) talk = null
    if (recorder.state !== 'inactive') recorder.stop()
    await stopped
    return how === 'dropped' ? null : new Blob(pieces, { type: recorder.mimeType })
  } finally {
    clearTimeout(timer)
    pause?.end()
    endLevels()
    closeMicrophoneStream(stream)
    hide()
    // The next recording may have begun already.
    if (!talk || talk === mine) voice.pttState(false)
  }
}

/** Ends a recording when the user pauses after speaking, or doesn't speak for a while. */
function followPause(stream: MediaStream, end: Talk['end']) {
  const silence = setTimeout(end, SILENT_MS, 'silent')
  const speech = followSpeech(
    {
      speaks: () => clearTimeout(silence),
      ended: durationMs => durationMs > 0 && end('wanted'),
    },
    WORD_SCORE,
  )
  // A radio in the room never pauses.
  const isUsers = tellUserApart()
  const steps = import('./detector.ts').then(({ hearSteps }) =>
    hearSteps(
      async () => stream,
      (samples, score) => speech.hear(samples, isUsers(samples, score, true) ? score : 0, PAUSE_MS),
    ),
  )
  return {
    failed: steps.then(() => new Promise<never>(() => {})),
    end(): void {
      clearTimeout(silence)
      steps.then(
        each => each.destroy(),
        () => {},
      )
    },
  }
}

/** Sends the words of a recording. Fails if nobody speaks in it. */
async function understand(recording: Blob, how: Ending, signal: AbortSignal, heardBy: Ears): Promise<void> {
  const isHeard = await unlessDropped(signal, () => hasWords(recording, how === 'silent'))
  if (isHeard === null) return
  if (!isHeard) throw new Error(SILENCE)
  if (how === 'long' || how === 'lost') {
    keepUnsent({ recordings: [recording], ears: heardBy })
    throw new Error(CUT_OFF[how])
  }
  const words = await transcribeRecording(recording, signal, heardBy.tell).catch(error => {
    if (!signal.aborted) keepUnsent({ recordings: [recording], ears: heardBy })
    throw error
  })
  if (words === '') throw new Error(SILENCE)
  if (words) heardBy.say(words)
}

async function hasWords(recording: Blob, isDoubtful: boolean): Promise<boolean> {
  const { hasSpeech, SAMPLE_RATE } = await import('./detector.ts')
  const bytes = await recording.arrayBuffer()
  const sound = await new OfflineAudioContext(1, 1, SAMPLE_RATE).decodeAudioData(bytes).catch(cause => {
    // The recording has no sound in it, since it was ended too soon.
    throw new Error(TOO_EARLY, { cause })
  })
  return hasSpeech(sound.getChannelData(0), isDoubtful)
}
