import { messageOf } from '../../../shared/index.ts'
import { heard } from './aloud.ts'
import { LOST, LOST_UNSENT, openMicrophoneStream, showOpen, tellLevels, whenLost } from './microphone.ts'
import { currentEars, isTalking } from './pushToTalk.ts'
import { keepUnsent, tellCockpit, transcribeRecording, whileWanted } from './recordings.ts'
import { followSpeech, tellUserApart, WORD_SCORE } from './utterance.ts'
import type { Ear, Hear } from './wakeWord.ts'

/** A pause of this length ends what the user says. They may only be thinking for a shorter one. */
const PATIENCE_MS = 1000

/** While Kaelo can't be interrupted, only the call "Stop!" counts. A short pause ends it. */
const CALL_PAUSE_MS = 300
/** Long enough for the call and, before it, the two seconds in which the microphone hears Kaelo as well. */
const LONGEST_CALL_MS = 5000

interface Hearing {
  close(): Promise<void>
}

/** A piece of speech up to a pause. */
interface Piece {
  readonly recording: Promise<Blob>
  /** Aborted when the user cancels this piece. */
  readonly signal: AbortSignal
}

/** Set from the opening of the microphone until the conversation is closed. */
let hearing: Promise<Hearing> | null = null

/**
 * Listens during conversations that need no button. The main process decides what happens then. `takeEar` gives the
 * microphone that has heard the wake phrase, if there is one.
 */
export function followConversation(takeEar: () => Promise<Ear> | null): void {
  const { conversation, voice } = window.tavik
  /** Whether the main process was told something, and may not have answered yet. */
  let isAsked = false
  const speech = followSpeech(
    {
      speaks() {
        isAsked = true
        conversation.speechStart()
      },
      ended(durationMs) {
        isAsked = true
        conversation.speechEnd(durationMs)
      },
    },
    WORD_SCORE,
  )
  let isCapturing = false
  /** The part of the page in which the user has begun what they are saying. They may look elsewhere since. */
  let ears = currentEars()
  let isUninterruptible = false
  /** Whether Kaelo couldn't be interrupted at some time since the last pause. */
  let wasUninterruptible = false
  // What is said while Kaelo speaks isn't for the conversation. It is only looked through for "Stop!"
  const asides = followSpeech(
    {
      speaks: () => asides.keep(),
      ended(durationMs) {
        const samples = asides.take()
        if (wasUninterruptible && durationMs > 0 && durationMs <= LONGEST_CALL_MS)
          void transcribeAside(samples)
        wasUninterruptible = isUninterruptible
      },
    },
    WORD_SCORE,
  )
  /** Aborted when the user cancels what they are saying. */
  let pieceSignal = whileWanted()
  /** The pieces that aren't text yet, in the order in which they were said. */
  let unreadPieces: readonly Piece[] = []
  /** Pieces become text one after the other. Something that was said later could otherwise be answered first. */
  let lastTranscription = Promise.resolve()
  /** Aborted when the conversation is closed. */
  let closing = new AbortController()

  let isHearing = false
  /** Removes the sign of the open microphone from the title bar. */
  let hideSign = () => {}
  function showSign(word: string): void {
    const before = hideSign
    hideSign = showOpen(word, !isHearing)
    before()
  }

  let isUsers = tellUserApart()
  const judge: Hear = (samples, score) => {
    const isOthers = !isUsers(samples, score, heard.get() === null)
    if (isTalking()) speech.drop()
    else speech.hear(samples, isOthers ? 0 : score, PATIENCE_MS)
    if (isTalking() || isCapturing) asides.drop()
    else asides.hear(samples, score, CALL_PAUSE_MS)
  }

  /**
   * Takes steps that can come faster than they were said. The main process decides when a recording begins and ends, so
   * the next step waits for that.
   */
  function inTurn(): Hear {
    const { signal } = closing
    const steps: Parameters<Hear>[] = []
    const catchUp = async () => {
      for (let [step] = steps; step && !signal.aborted; [step] = steps) {
        isAsked = false
        judge(...step)
        if (isAsked && !isUninterruptible) await conversation.phase()
        steps.shift()
      }
    }
    return (...step) => {
      if (steps.push(step) === 1) void catchUp()
    }
  }

  async function openHearing(): Promise<Hearing> {
    const ear = await takeEar()
    let endLevels = () => {}
    const follow = (stream: MediaStream) => {
      whenLost(stream, () => conversation.failed(isCapturing || unreadPieces.length > 0 ? LOST_UNSENT : LOST))
      // While a reply is heard, the microphone hears that, and not the user.
      endLevels = tellLevels(stream, () => heard.get() !== null)
    }
    const leave = () => {
      isHearing = false
      hideSign()
      endLevels()
    }
    isUsers = tellUserApart(ear?.loudness)
    const hear = inTurn()
    let close = async () => ear?.close()
    try {
      const transcriber = await voice.canHear()
      if (!transcriber.ok) throw new Error(transcriber.error)
      if (ear) {
        follow(ear.stream)
      } else {
        // Loading the detector can take seconds the first time, and nothing is heard until then.
        showSign('Opening')
        const openMicrophone = async () => {
          const stream = await openMicrophoneStream(true, false)
          follow(stream)
          return stream
        }
        const { hearSteps } = await import('./detector.ts')
        const detector = await hearSteps(openMicrophone, hear)
        close = () => detector.destroy()
      }
    } catch (error) {
      leave()
      await close()
      throw error
    }
    isHearing = true
    showSign('Listening')
    conversation.listens()
    ear?.pass(hear)
    return {
      async close() {
        leave()
        speech.drop()
        await close()
      },
    }
  }

  conversation.onOpened(() => {
    if (hearing) return
    closing = new AbortController()
    hearing = openHearing()
    hearing.catch(error => {
      hearing = null
      conversation.failed(messageOf(error))
    })
  })
  conversation.onClosed(() => {
    closing.abort()
    unreadPieces = []
    const closed = hearing
    hearing = null
    closed?.then(
      ({ close }) => close(),
      () => {},
    )
  })
  conversation.onDeaf(next => {
    isUninterruptible = next
    wasUninterruptible ||= isUninterruptible
    if (isHearing) showSign(isUninterruptible ? 'Kaelo speaks' : 'Listening')
  })

  /** Has the main process find out whether it was "Stop!" */
  async function transcribeAside(samples: Float32Array): Promise<void> {
    if (!isCapturing && unreadPieces.length === 0) ears = currentEars()
    const { tell } = ears
    const signal = AbortSignal.any([whileWanted(), closing.signal])
    try {
      const { asWav } = await import('./detector.ts')
      const words = await transcribeRecording(asWav(samples), signal, tell)
      if (words && !signal.aborted) conversation.aside(words)
    } catch (error) {
      if (!signal.aborted) tell(messageOf(error))
    }
  }

  function takeSpeech(): Float32Array {
    isCapturing = false
    return speech.take()
  }

  function addPiece(): void {
    const samples = takeSpeech()
    const recording = import('./detector.ts').then(({ asWav }) => asWav(samples))
    unreadPieces = [...unreadPieces, { recording, signal: pieceSignal }]
  }

  function startTranscription(): void {
    lastTranscription = lastTranscription.then(transcribePieces)
  }

  /** Turns the waiting pieces into text. Those that fail are tried again at the user's next pause. */
  async function transcribePieces(): Promise<void> {
    const last = unreadPieces.at(-1)
    for (let piece = unreadPieces[0]; piece; piece = unreadPieces[0]) {
      const { recording } = piece
      const signal = AbortSignal.any([piece.signal, closing.signal])
      let words = ''
      try {
        // If a piece was cancelled it has no words, and the conversation goes on.
        words = (await transcribeRecording(await recording, signal, ears.tell)) ?? ''
      } catch (error) {
        if (!signal.aborted) {
          if (last === unreadPieces.at(-1)) conversation.unread(messageOf(error))
          return
        }
      }
      if (piece !== unreadPieces[0]) return
      unreadPieces = unreadPieces.slice(1)
      conversation.transcript(words)
    }
  }

  async function keepForLater(said: string, reason: string): Promise<void> {
    const heardBy = ears
    if (isCapturing) addPiece()
    const kept = unreadPieces.filter(({ signal }) => !signal.aborted)
    unreadPieces = []
    const recordings = await Promise.all(kept.map(({ recording }) => recording))
    if (said || recordings.length > 0) keepUnsent({ said, recordings, ears: heardBy })
    tellCockpit(reason)
  }

  conversation.onStartCapture(() => {
    isCapturing = true
    if (unreadPieces.length === 0) ears = currentEars()
    pieceSignal = whileWanted()
    speech.keep()
  })
  conversation.onDiscardCapture(() => {
    takeSpeech()
    startTranscription()
  })
  conversation.onStopCapture(() => {
    addPiece()
    startTranscription()
  })
  conversation.onKeep(({ said, reason }) => void keepForLater(said, reason))
  conversation.onSay(({ text, isUnheard }) => ears.say(text, isUnheard))
  conversation.onStop(call => ears.stop(call))
}
