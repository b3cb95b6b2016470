import { messageOf } from '../../../shared/index.ts'
import { heard } from './aloud.ts'
import { LOST, listen, showOpen, tellLevels, whenLost } from './microphone.ts'
import { currentEars, isTalking } from './pushToTalk.ts'
import { type Ears, keepUnsent, tellCockpit, whileWanted, wordsOf } from './recordings.ts'
import { followSpeech, WORD_SCORE } from './utterance.ts'

/** Whoever thinks for a moment has not ended yet. */
const PATIENCE_MS = 1000

interface Hearing {
  close(): Promise<void>
}

/** From the opening of the microphone until the conversation is closed. */
let hearing: Promise<Hearing> | null = null

/** Hears for a conversation without a button; the main process decides what follows from it. */
export function followConversation(): void {
  const { conversation, voice } = window.tavik
  const speech = followSpeech({ speaks: conversation.speechStart, ended: conversation.speechEnd }, WORD_SCORE)
  let isCapturing = false
  /** Aborted when the user cancels what is being said. */
  let wanted = whileWanted()
  /** One after the other, or what was said later could be answered first. */
  let transcribing = Promise.resolve()
  /** Aborted when the user closes the conversation. */
  let closing = new AbortController()
  /** It closes by itself: nobody has cancelled what was said. */
  let hasFailed = false
  /** The service has failed: what is said later waits for what was said before. */
  let isKept = false

  let isHearing = false
  /** Takes back what the title bar says of the microphone. */
  let hide = () => {}
  function show(word: string): void {
    const before = hide
    hide = showOpen(word, !isHearing)
    before()
  }

  async function open(): Promise<Hearing> {
    const transcriber = await voice.canHear()
    if (!transcriber.ok) throw new Error(transcriber.error)
    // Nothing is heard yet, and the detector can take seconds the first time.
    show('Opening')
    let endLevels = () => {}
    const openMicrophone = async () => {
      const stream = await listen()
      whenLost(stream, () => fail(LOST))
      // What it hears of a reply isn't the user.
      endLevels = tellLevels(stream, () => heard.get() !== null)
      return stream
    }
    const leave = () => {
      isHearing = false
      hide()
      endLevels()
    }
    const hear = (samples: Float32Array, score: number) => {
      if (isTalking()) speech.drop()
      else speech.hear(samples, score, PATIENCE_MS)
    }
    const detector = await import('./detector.ts')
      .then(({ hearSteps }) => hearSteps(openMicrophone, hear))
      .catch(error => {
        leave()
        throw error
      })
    isHearing = true
    show('Listening')
    conversation.listens()
    return {
      async close() {
        leave()
        speech.drop()
        await detector.destroy()
      },
    }
  }

  function fail(reason: string): void {
    hasFailed = true
    conversation.failed(reason)
  }

  conversation.onOpened(() => {
    if (hearing) return
    closing = new AbortController()
    hasFailed = false
    isKept = false
    hearing = open()
    hearing.catch(error => {
      hearing = null
      fail(messageOf(error))
    })
  })
  conversation.onClosed(() => {
    if (!hasFailed) closing.abort()
    const closed = hearing
    hearing = null
    closed?.then(
      ({ close }) => close(),
      () => {},
    )
  })
  conversation.onDeaf(isDeaf => {
    if (isHearing) show(isDeaf ? 'Kaelo speaks' : 'Listening')
  })

  function take(): Float32Array {
    isCapturing = false
    return speech.take()
  }

  function send(): void {
    const samples = take()
    const signal = AbortSignal.any([wanted, closing.signal])
    const ears = currentEars()
    transcribing = transcribing.then(() => transcribe(samples, signal, ears))
  }

  async function transcribe(samples: Float32Array, signal: AbortSignal, ears: Ears): Promise<void> {
    const { asWav } = await import('./detector.ts')
    const recording = asWav(samples)
    if (isKept && !signal.aborted) {
      keepUnsent({ recording, ears })
      return
    }
    try {
      // Of what is cancelled nothing comes, and the conversation goes on.
      const words = (await wordsOf(recording, signal, ears.tell)) ?? ''
      if (hearing) conversation.transcript(words)
      else if (words) ears.say(words)
    } catch (error) {
      if (signal.aborted) {
        conversation.transcript('')
        return
      }
      keepUnsent({ recording, ears })
      isKept = true
      // The conversation closes in the middle of what is being said.
      if (isCapturing) send()
      fail(messageOf(error))
      tellCockpit(messageOf(error))
    }
  }

  conversation.onStartCapture(() => {
    isCapturing = true
    wanted = whileWanted()
    speech.keep()
  })
  conversation.onDiscardCapture(take)
  conversation.onStopCapture(send)
  conversation.onSay(({ text, isUnheard }) => currentEars().say(text, isUnheard))
  conversation.onStop(call => currentEars().stop(call))
}
