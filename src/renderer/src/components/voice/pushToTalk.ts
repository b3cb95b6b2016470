import { messageOf } from '../../../shared/index.ts'
import { countClicks } from '../../../shared/orb/clicks.ts'
import { createValue } from '../../lib/value.ts'
import { LOST, listen, release, showOpen, tellLevels, voiceMode, whenLost } from './microphone.ts'

/** Whoever lets go earlier has clicked. */
const CLICK_MS = 250
const LONGEST_MS = 5 * 60_000
/** A shortcut that is held down repeats; its next press within this time is the same. */
const REPEAT_MS = 1000

const HOLD = 'Hold the button while you speak, and let go to send.'
const TOO_EARLY = 'The microphone has only just opened. Hold the button again, and speak once it is lit.'
const SILENCE = 'No speech was heard, so nothing was sent. Check that the right microphone is on.'

interface Ears {
  /** Sends what the user has said. */
  say(text: string): void
  /** Tells the user why nothing was sent. */
  tell(notice: string | null): void
}

let ears: Ears = { say() {}, tell() {} }

/** Who gets what is heard from now on. */
export function hearFor(next: Ears): void {
  ears = next
}

/** Sends what was said in a conversation without the button. */
export const sayToKaelo = (text: string): void => ears.say(text)

export const tellUser = (notice: string): void => ears.tell(notice)

/** In the conversation that is shown and, as long as it is open, in the cockpit. */
function tellEverywhere(tell: Ears['tell'], notice: string | null): void {
  tell(notice)
  window.tavik.voice.notice(notice)
}

/** How many recordings are being turned into text. */
export const inTranscription = createValue(0)

interface Talk {
  readonly since: number
  /** Whether what was recorded is to be sent. */
  readonly ended: Promise<boolean>
  readonly end: (isWanted: boolean) => void
}

/** The recording that the user can still end. */
let talk: Talk | null = null

export const isTalking = (): boolean => talk !== null

function end(isWanted: boolean): void {
  talk?.end(isWanted)
  talk = null
}

/** Records from now on until the talk is ended. */
export async function beginTalk(): Promise<void> {
  if (talk) return
  const { promise: ended, resolve } = Promise.withResolvers<boolean>()
  const mine: Talk = { since: performance.now(), ended, end: resolve }
  talk = mine
  // The user can turn to another conversation before there is a text.
  const { say, tell } = ears
  tellEverywhere(tell, null)
  try {
    const recording = await record(mine)
    const words = recording && (await understand(recording))
    if (words) say(words)
  } catch (error) {
    tellEverywhere(tell, messageOf(error))
  } finally {
    if (talk === mine) talk = null
  }
}

/** The user lets go. */
export function endTalk(): void {
  if (!talk) return
  const isClick = performance.now() - talk.since < CLICK_MS
  end(!isClick)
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
      if (held === talk) end(true)
      held = null
    } else if (!talk) {
      void beginTalk()
      held = talk
    }
  }
}

/** Aborted when what is being turned into text isn't to be sent any more. */
let understanding = new AbortController()

/** Closes the microphone, and nothing is sent, nor what was recorded before and isn't text yet. */
export function dropTalk(): void {
  end(false)
  understanding.abort()
  understanding = new AbortController()
}

/** The system reports that its shortcut is pressed, and never that it is let go: the next press sends. */
export function followShortcut(): () => void {
  let last = Number.NEGATIVE_INFINITY
  return () => {
    const now = performance.now()
    const isSame = now - last < REPEAT_MS
    last = now
    if (isSame) return
    if (talk) end(true)
    else void beginTalk()
  }
}

async function record(mine: Talk): Promise<Blob | null> {
  const { voice } = window.tavik
  const transcriber = await voice.canHear()
  if (!transcriber.ok) throw new Error(transcriber.error)
  const stream = await listen()
  if (talk !== mine) {
    release(stream)
    if (await mine.ended) throw new Error(TOO_EARLY)
    return null
  }
  const timer = setTimeout(() => end(true), LONGEST_MS)
  const hide = showOpen('Recording')
  const endLevels = tellLevels(stream)
  voice.pttState(true)
  try {
    const lost = new Promise<never>((_, reject) => whenLost(stream, () => reject(new Error(LOST))))
    const recorder = new MediaRecorder(stream)
    const pieces: Blob[] = []
    recorder.ondataavailable = ({ data }) => pieces.push(data)
    const stopped = new Promise(resolve => {
      recorder.onstop = resolve
    })
    recorder.start()
    const isWanted = await Promise.race([mine.ended, lost])
    if (recorder.state !== 'inactive') recorder.stop()
    await stopped
    return isWanted ? new Blob(pieces, { type: recorder.mimeType }) : null
  } finally {
    clearTimeout(timer)
    endLevels()
    release(stream)
    hide()
    // The next one may be open already.
    if (!talk || talk === mine) voice.pttState(false)
  }
}

export const inBase64 = (recording: Blob) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader()
    reader.onerror = () => reject(reader.error)
    reader.onload = () => resolve(`${reader.result}`.replace(/^.*?;base64,/, ''))
    reader.readAsDataURL(recording)
  })

/** Its words; null once they aren't wanted any more. */
async function understand(recording: Blob): Promise<string | null> {
  const { signal } = understanding
  const dropped = new Promise<null>(resolve => signal.addEventListener('abort', () => resolve(null)))
  inTranscription.set(inTranscription.get() + 1)
  try {
    return await Promise.race([wordsOf(recording), dropped])
  } finally {
    inTranscription.set(inTranscription.get() - 1)
  }
}

async function wordsOf(recording: Blob): Promise<string> {
  const { hasSpeech, SAMPLE_RATE } = await import('./detector.ts')
  const bytes = await recording.arrayBuffer()
  const sound = await new OfflineAudioContext(1, 1, SAMPLE_RATE).decodeAudioData(bytes).catch(cause => {
    // The recorder was stopped before it had written any sound.
    throw new Error(TOO_EARLY, { cause })
  })
  if (!(await hasSpeech(sound.getChannelData(0)))) throw new Error(SILENCE)
  const answer = await window.tavik.voice.stt(await inBase64(recording), recording.type)
  if (!answer.success) throw new Error(answer.error)
  if (!answer.transcript) throw new Error(SILENCE)
  return answer.transcript
}
