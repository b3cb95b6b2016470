import { messageOf } from '../../../shared/index.ts'
import { countClicks } from '../../../shared/orb/clicks.ts'
import { LOST, listen, release, showOpen, tellLevels, voiceMode, whenLost } from './microphone.ts'
import {
  dropRecordings,
  type Ears,
  keepUnsent,
  tellCockpit,
  unlessDropped,
  whileWanted,
  wordsOf,
} from './recordings.ts'
import { followSpeech, WORD_SCORE } from './utterance.ts'

/** Whoever lets go earlier has clicked. */
const CLICK_MS = 250
const LONGEST_MS = 5 * 60_000
/** A shortcut that is held down repeats; its next press within this time is the same. */
const REPEAT_MS = 1000

const HOLD = 'Hold the button while you speak, and let go to send.'
const TOO_EARLY = 'The microphone has only just opened. Hold the button again, and speak once it is lit.'
const SILENCE = 'No speech was heard, so nothing was sent. Check that the right microphone is on.'
const LONG = 'The microphone has closed after five minutes, so nothing was sent yet.'

/** Where no button is let go, a pause sends what was said. */
const PAUSE_MS = 1500
const SILENT_MS = 10_000

let ears: Ears = { say() {}, stop() {}, tell() {} }

/** Who gets what is heard from now on. */
export function hearFor(next: Ears): void {
  ears = next
}

export const tellUser = (notice: string): void => ears.tell(notice)

/** Whoever is shown now gets what is said, and hears in the cockpit, too, what has become of it. */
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

/** `silent`: nobody seems to have spoken. */
type Ending = 'wanted' | 'dropped' | 'silent' | keyof typeof CUT_OFF

/** The user may have wanted to say more: it is for them to say whether it is sent. */
const CUT_OFF = { long: LONG, lost: LOST }

interface Talk {
  readonly since: number
  readonly ended: Promise<Ending>
  readonly end: (how: Ending) => void
}

/** The recording that the user can still end. */
let talk: Talk | null = null

export const isTalking = (): boolean => talk !== null

function end(how: Ending): void {
  talk?.end(how)
  talk = null
}

/** Records from now on until the talk is ended, or with `endsItself` until a pause. */
export async function beginTalk(endsItself = false): Promise<void> {
  if (talk) return
  const { promise: ended, resolve } = Promise.withResolvers<Ending>()
  const mine: Talk = { since: performance.now(), ended, end: resolve }
  talk = mine
  const signal = whileWanted()
  // The user can turn to another conversation before there is a text.
  const heardBy = currentEars()
  heardBy.tell(null)
  try {
    const recording = await record(mine, endsItself)
    if (recording) await understand(recording, await ended, signal, heardBy)
  } catch (error) {
    if (!signal.aborted) heardBy.tell(messageOf(error))
  } finally {
    if (talk === mine) talk = null
  }
}

/** The user lets go. */
export function endTalk(): void {
  if (!talk) return
  const isClick = performance.now() - talk.since < CLICK_MS
  end(isClick ? 'dropped' : 'wanted')
  if (isClick) countClick()
}

/** As on the orb: one click is for a conversation, two are for the cockpit. */
const countClick = countClicks(
  () => {
    if (voiceMode.get() === 'conversational') window.tavik.conversation.doorToggle()
    else ears.tell(HOLD)
  },
  () => window.tavik.overlay.toggleCockpit(),
)

/** Follows an orb or a button in another window. Letting go there ends nothing that was begun elsewhere. */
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

/** Closes the microphone, and nothing is sent, nor what was recorded before and isn't text yet. */
export function dropTalk(): void {
  end('dropped')
  dropRecordings()
}

/** The system reports that its shortcut is pressed, and never that it is let go: a pause sends, or the next press. */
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
  const stream = await listen()
  if (talk !== mine) {
    release(stream)
    if ((await mine.ended) === 'wanted') throw new Error(TOO_EARLY)
    return null
  }
  const timer = setTimeout(() => mine.end(endsItself ? 'long' : 'wanted'), LONGEST_MS)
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
    release(stream)
    hide()
    // The next one may be open already.
    if (!talk || talk === mine) voice.pttState(false)
  }
}

/** Ends a recording when the user has spoken and pauses, or hasn't spoken for a while. */
function followPause(stream: MediaStream, end: Talk['end']) {
  const silence = setTimeout(end, SILENT_MS, 'silent')
  const speech = followSpeech(
    {
      speaks: () => clearTimeout(silence),
      ended: durationMs => durationMs > 0 && end('wanted'),
    },
    WORD_SCORE,
  )
  const steps = import('./detector.ts').then(({ hearSteps }) =>
    hearSteps(
      async () => stream,
      (samples, score) => speech.hear(samples, score, PAUSE_MS),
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

/** Has the words of a recording sent, unless nobody speaks in it. */
async function understand(recording: Blob, how: Ending, signal: AbortSignal, heardBy: Ears): Promise<void> {
  const isHeard = await unlessDropped(signal, () => hasWords(recording, how === 'silent'))
  if (isHeard === null) return
  if (!isHeard) throw new Error(SILENCE)
  if (how === 'long' || how === 'lost') {
    keepUnsent({ recordings: [recording], ears: heardBy })
    throw new Error(CUT_OFF[how])
  }
  const words = await wordsOf(recording, signal, heardBy.tell).catch(error => {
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
    // The recorder was stopped before it had written any sound.
    throw new Error(TOO_EARLY, { cause })
  })
  return hasSpeech(sound.getChannelData(0), isDoubtful)
}
