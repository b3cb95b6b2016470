import { messageOf } from '../../../shared/index.ts'
import { heard } from './aloud.ts'
import { LOST, listen, release, showOpen, tellLevels, whenLost } from './microphone.ts'
import { inBase64, isTalking, sayToKaelo } from './pushToTalk.ts'
import { followSpeech } from './utterance.ts'

/** Whoever thinks for a moment has not ended yet. */
const PATIENCE_MS = 1000
/** During a reply a short sound has to be known as such before it would end the reply. */
const COUGH_MS = 200

interface Hearing {
  close(): Promise<void>
}

/** From the opening of the microphone until the conversation is closed. */
let hearing: Promise<Hearing> | null = null

/** Hears for a conversation without a button; the main process decides what follows from it. */
export function followConversation(): void {
  const { conversation, voice } = window.tavik
  const speech = followSpeech({ speaks: conversation.speechStart, ended: conversation.speechEnd })
  /** Whoever had the word before a reply began isn't taken for a cough. */
  let hasWord = false
  /** One after the other, or what was said later could be answered first. */
  let transcribing = Promise.resolve()

  async function open(): Promise<Hearing> {
    const transcriber = await voice.canHear()
    if (!transcriber.ok) throw new Error(transcriber.error)
    const { hearSteps } = await import('./detector.ts')
    const stream = await listen()
    whenLost(stream, () => conversation.failed(LOST))
    const detector = await hearSteps(stream, (samples, score) => {
      if (isTalking()) speech.drop()
      else speech.hear(samples, score, heard.get() && !hasWord ? COUGH_MS : PATIENCE_MS)
    }).catch(error => {
      release(stream)
      throw error
    })
    const hide = showOpen('Listening')
    conversation.listens()
    // What it hears of a reply isn't the user.
    const endLevels = tellLevels(stream, () => heard.get() !== null)
    return {
      async close() {
        hide()
        endLevels()
        speech.drop()
        await detector.destroy()
      },
    }
  }

  conversation.onOpened(() => {
    if (hearing) return
    hearing = open()
    hearing.catch(error => {
      hearing = null
      conversation.failed(messageOf(error))
    })
  })
  conversation.onClosed(() => {
    const closing = hearing
    hearing = null
    closing?.then(
      ({ close }) => close(),
      () => {},
    )
  })
  function take(): Float32Array {
    hasWord = false
    return speech.take()
  }

  async function transcribe(samples: Float32Array): Promise<void> {
    try {
      const { asWav } = await import('./detector.ts')
      const recording = asWav(samples)
      const answer = await voice.stt(await inBase64(recording), recording.type)
      if (answer.success) conversation.transcript(answer.transcript)
      else conversation.failed(answer.error)
    } catch (error) {
      conversation.failed(messageOf(error))
    }
  }

  conversation.onStartCapture(() => {
    hasWord = !heard.get()
    speech.keep()
  })
  conversation.onDiscardCapture(take)
  conversation.onStopCapture(() => {
    const samples = take()
    transcribing = transcribing.then(() => transcribe(samples))
  })
  conversation.onSay(({ text }) => sayToKaelo(text))
}
