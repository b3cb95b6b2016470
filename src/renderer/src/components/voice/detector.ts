import { Message, MicVAD, NonRealTimeVAD, utils } from '@ricky0123/vad-web'
import * as ort from 'onnxruntime-web'
import { sleep } from '../../lib/sleep.ts'
import { closeMicrophoneStream } from './microphone.ts'
import { runModelsInThread } from './models.ts'
import { hearPhrase } from './wakePhrase.ts'

runModelsInThread()

/** The build puts the files of the detector there. */
const FILES = new URL('./detector/', document.baseURI).href

export const SAMPLE_RATE = 16_000
/** How clear a voice has to be. A faint one is enough if the user holds a button to speak. */
const FAINT = 0.3
const CLEAR = 0.6
/** How many samples the detector judges at a time. */
const STEP = 1536

let detector: Promise<NonRealTimeVAD> | undefined

/** Loads the detector, which takes a moment the first time. */
export function loadDetector(): Promise<NonRealTimeVAD> {
  detector ??= NonRealTimeVAD.new({ modelURL: `${FILES}silero_vad_legacy.onnx` }).catch(error => {
    detector = undefined
    throw error
  })
  return detector
}

/** The detector takes one recording at a time, so others wait here. */
let work: Promise<unknown> = Promise.resolve()

/**
 * Whether somebody speaks in a recording. If nobody does, services for speech would invent sentences. If that is
 * doubtful, only clear words count.
 */
export function hasSpeech(samples: Float32Array, isDoubtful: boolean): Promise<boolean> {
  const answer = work.then(() => hear(samples, isDoubtful ? CLEAR : FAINT))
  work = answer.catch(() => {})
  return answer
}

async function hear(samples: Float32Array, least: number): Promise<boolean> {
  const { frameProcessor } = await loadDetector()
  let score = 0
  try {
    for (let at = 0; at + STEP <= samples.length && score < least; at += STEP) {
      await frameProcessor.process(samples.slice(at, at + STEP), event => {
        if (event.msg === Message.FrameProcessed) score = event.probs.isSpeech
      })
    }
    return score >= least
  } finally {
    frameProcessor.endSegment(() => {})
  }
}

/**
 * The detector's sound comes out nowhere, needn't be converted, and comes in pieces as long as a step. That spares a lot
 * while a microphone waits all day.
 */
const UNHEARD: AudioContextOptions & { readonly sinkId: { readonly type: 'none' } } = {
  sampleRate: SAMPLE_RATE,
  sinkId: { type: 'none' },
  latencyHint: 0.1,
}

/** Every microphone has some noise. After so long without any, it is switched off, and isn't waited for. */
const SWITCHED_OFF_MS = 3000

/**
 * Judges the sound of a microphone, step by step, until the detector is destroyed, which also closes the microphone.
 * That is opened last, when all else is ready. On a busy computer, its first sound comes later still, so this only
 * returns then: what was said before isn't heard.
 */
export async function hearSteps(
  open: () => Promise<MediaStream>,
  tell: (samples: Float32Array, score: number) => void,
): Promise<Pick<MicVAD, 'destroy'>> {
  const audioContext = new AudioContext(UNHEARD)
  let stream: MediaStream | undefined
  const { promise: heard, resolve: hears } = Promise.withResolvers<void>()
  const getStream = async () => {
    stream = await open()
    return stream
  }
  try {
    const detector = await MicVAD.new({
      baseAssetPath: FILES,
      audioContext,
      getStream,
      onFrameProcessed({ isSpeech }, samples) {
        if (samples.some(sample => sample !== 0)) hears()
        tell(samples, isSpeech)
      },
    })
    await Promise.race([heard, sleep(SWITCHED_OFF_MS)])
    return {
      async destroy() {
        await detector.destroy()
        await audioContext.close()
      },
    }
  } catch (error) {
    if (stream) closeMicrophoneStream(stream)
    void audioContext.close()
    throw error
  }
}

export const listenForPhrase = (models: readonly Uint8Array[], tell: () => void, least?: number) =>
  hearPhrase(ort, models, tell, least)

export const wavOf = (samples: Float32Array): Uint8Array<ArrayBuffer> =>
  new Uint8Array(utils.encodeWAV(samples, 1, SAMPLE_RATE, 1, 16))

export const asWav = (samples: Float32Array): Blob => new Blob([wavOf(samples)], { type: 'audio/wav' })
