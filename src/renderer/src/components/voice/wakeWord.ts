import { WAKE_OFF } from '../../../../contract/voice.ts'
import { messageOf, WAKE_PHRASE } from '../../../shared/index.ts'
import { sleep } from '../../lib/sleep.ts'
import { createValue } from '../../lib/value.ts'
import { openMicrophoneStream, showOpen, whenLost } from './microphone.ts'
import { isTalking, tellUser } from './pushToTalk.ts'
import { loudnessOf } from './utterance.ts'
import { WAKE_FILES } from './wakePhrase.ts'

export const wakeArmed = createValue(false)

const MISSING = `DuvevOV can’t listen for “${WAKE_PHRASE}”: its files are missing (${WAKE_FILES.join(', ')}). “npm run build” brings them back.`

async function read(file: string): Promise<Uint8Array> {
  const answer = await fetch(new URL(`./detector/${file}`, document.baseURI)).catch(() => null)
  if (!answer?.ok) throw new Error(MISSING)
  return new Uint8Array(await answer.arrayBuffer())
}

/**
 * Calls `tell` each time that the phrase is heard in the given sound. If its files are missing, this fails with a
 * sentence for the user.
 */
export async function openPhrase(tell: () => void, least?: number) {
  const models = await Promise.all(WAKE_FILES.map(read))
  const { listenForPhrase } = await import('./detector.ts')
  return listenForPhrase(models, tell, least)
}

/** Whether the files for the wake phrase are there. */
export const hasPhrase = (): Promise<boolean> =>
  Promise.all(WAKE_FILES.map(read)).then(
    () => true,
    () => false,
  )

/** Switches the wake phrase on or off. */
export async function flipWake(): Promise<void> {
  const { wake } = window.tavik
  try {
    if (wakeArmed.get()) {
      await wake.disarm()
      return
    }
    await Promise.all(WAKE_FILES.map(read))
    const answer = await wake.arm()
    if (!answer.ok) throw new Error(answer.error)
  } catch (error) {
    tellUser(messageOf(error))
  }
}

/** Gets each step of a microphone's sound, with the probability that it is speech. */
export type Hear = (samples: Float32Array, score: number) => void

/** A microphone that waits for the phrase. */
export interface Ear {
  readonly stream: MediaStream
  /** How loud the phrase was; 0 before that. */
  readonly loudness: number
  /** Gives up waiting. All that was said since the phrase is told, and then all that comes. */
  pass(hear: Hear): void
  close(): Promise<void>
}

/** The phrase is noticed within 0.3 seconds after its end. So many steps may belong to what follows it. */
const STEPS_AFTER = 3
/** The last half of the phrase, and these. */
const STEPS_KEPT = 6

async function openEar(called: () => void, lost: () => void): Promise<Ear> {
  /** What isn't judged yet, and the last steps before it. On a busy computer, the phrase is noticed seconds later. */
  let late: Parameters<Hear>[] = []
  let judged = 0
  let loudness = 0
  const phrase = await openPhrase(() => {
    if (loudness > 0) return
    const [before, after] = [late.slice(0, judged + 1), late.slice(judged + 1)]
    // A cup that is put down meanwhile isn't how loud the user is.
    const [most = 0, next = most] = before.map(([samples]) => loudnessOf(samples)).sort((a, b) => b - a)
    loudness = Math.min(most, 2 * next)
    // The end of the phrase is no word of what follows it.
    late = [...before.slice(-STEPS_AFTER).map(([samples]): Parameters<Hear> => [samples, 0]), ...after]
    called()
  })
  let hear: Hear = (samples, score) => {
    // What is said with the button held has a recording of its own. Its end would be sent again.
    if (isTalking()) return
    late.push([samples, score])
    if (loudness > 0) return
    void phrase.hear(samples, score).then(() => {
      if (loudness > 0) return
      if (judged < STEPS_KEPT) judged++
      else late.shift()
    })
  }

  let hide = () => {}
  const show = (word: string) => {
    const before = hide
    hide = showOpen(word, true)
    before()
  }
  const { hearSteps } = await import('./detector.ts')
  const opened = Promise.withResolvers<MediaStream>()
  const openMicrophone = async () => {
    show('Opening')
    const stream = await openMicrophoneStream(true, false)
    whenLost(stream, lost)
    opened.resolve(stream)
    return stream
  }
  const steps = await hearSteps(openMicrophone, (samples, score) => hear(samples, score)).catch(error => {
    hide()
    void phrase.release()
    throw error
  })
  show(`Waits for “${WAKE_PHRASE}”`)
  let isPassed = false
  return {
    stream: await opened.promise,
    get loudness() {
      return loudness
    },
    pass(next) {
      isPassed = true
      hide()
      for (const step of late) next(...step)
      late = []
      hear = next
      void phrase.release()
    },
    async close() {
      hide()
      await steps.destroy()
      if (!isPassed) await phrase.release()
    },
  }
}

/** When a microphone is gone, the system needs a moment until it turns to another one. */
const TURN_MS = 2000

/**
 * Listens for the phrase whenever the main process asks for that. Answers a function that gives away the microphone if
 * it has heard the phrase: people go on speaking without a pause, and another one would open too late.
 */
export function followWake(): () => Promise<Ear> | null {
  const { app, wake } = window.tavik
  let listening: Promise<Ear> | null = null
  let isCalled = false
  /** Whether the phrase could be heard since the user has pressed the ear. */
  let hasListened = false

  /** Answers the microphone, which is no longer ours. */
  function leave(): Promise<Ear> | null {
    const left = listening
    listening = null
    isCalled = false
    return left
  }

  const close = (ear: Promise<Ear> | null) =>
    ear?.then(
      each => each.close(),
      () => {},
    )

  function begin(ready?: Promise<unknown>): void {
    const called = () => {
      if (listening !== mine) return
      isCalled = true
      wake.detected()
    }
    const lost = () => {
      if (listening === mine) begin(close(leave()))
    }
    const open = async () => {
      await ready
      try {
        return await openEar(called, lost)
      } catch (error) {
        if (!hasListened) throw error
        await sleep(TURN_MS)
        if (listening !== mine) throw error
        return openEar(called, lost)
      }
    }
    const mine = open()
    listening = mine
    mine.then(
      () => {
        hasListened = true
      },
      error => {
        if (listening !== mine) return
        leave()
        const reason = messageOf(error)
        tellUser(reason)
        // The chat may be folded away, and the ear with it.
        if (hasListened) void app.sendNotification({ title: WAKE_OFF, body: reason })
        void wake.disarm()
      },
    )
  }

  wake.onArmedChanged(({ armed }) => {
    wakeArmed.set(armed)
    hasListened &&= armed
  })
  wake.onRun(() => begin())
  wake.onStop(() => void close(leave()))
  return () => (isCalled ? leave() : null)
}
