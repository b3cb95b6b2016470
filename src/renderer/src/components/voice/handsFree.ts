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

/** What was said until a pause. */
interface Piece {
  readonly recording: Promise<Blob>
  /** Aborted when the user cancels it. */
  readonly signal: AbortSignal
  readonly ears: Ears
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
  /** Those whose words aren't known yet, in the order in which they were said. */
  let pieces: readonly Piece[] = []
  /** One after the other, or what was said later could be answered first. */
  let transcribing = Promise.resolve()
  /** Aborted when the conversation closes. */
  let closing = new AbortController()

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
      whenLost(stream, () => conversation.failed(LOST))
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

  conversation.onOpened(() => {
    if (hearing) return
    closing = new AbortController()
    hearing = open()
    hearing.catch(error => {
      hearing = null
      conversation.failed(messageOf(error))
    })
  })
  conversation.onClosed(() => {
    closing.abort()
    pieces = []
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

  function addPiece(): void {
    const samples = take()
    const recording = import('./detector.ts').then(({ asWav }) => asWav(samples))
    pieces = [...pieces, { recording, signal: wanted, ears: currentEars() }]
  }

  function transcribe(): void {
    transcribing = transcribing.then(readPieces)
  }

  /** What has failed is tried again whenever the user pauses. */
  async function readPieces(): Promise<void> {
    const last = pieces.at(-1)
    for (let piece = pieces[0]; piece; piece = pieces[0]) {
      const { recording, ears } = piece
      const signal = AbortSignal.any([piece.signal, closing.signal])
      let words = ''
      try {
        // Of what is cancelled nothing comes, and the conversation goes on.
        words = (await wordsOf(await recording, signal, ears.tell)) ?? ''
      } catch (error) {
        if (!signal.aborted) {
          if (last === pieces.at(-1)) conversation.unread(messageOf(error))
          return
        }
      }
      if (piece !== pieces[0]) return
      pieces = pieces.slice(1)
      conversation.transcript(words)
    }
  }

  async function keep(said: string, reason: string): Promise<void> {
    if (isCapturing) addPiece()
    const kept = pieces.filter(({ signal }) => !signal.aborted)
    pieces = []
    const recordings = await Promise.all(kept.map(({ recording }) => recording))
    if (said || recordings.length > 0) keepUnsent({ said, recordings, ears: kept[0]?.ears ?? currentEars() })
    tellCockpit(reason)
  }

  conversation.onStartCapture(() => {
    isCapturing = true
    wanted = whileWanted()
    speech.keep()
  })
  conversation.onDiscardCapture(() => {
    take()
    transcribe()
  })
  conversation.onStopCapture(() => {
    addPiece()
    transcribe()
  })
  conversation.onKeep(({ said, reason }) => void keep(said, reason))
  conversation.onSay(({ text, isUnheard }) => currentEars().say(text, isUnheard))
  conversation.onStop(call => currentEars().stop(call))
}
