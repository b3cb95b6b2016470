import { MicVAD, NonRealTimeVAD, utils } from '@ricky0123/vad-web'
import * as ort from 'onnxruntime-web'
import { runModelsInThread } from './models.ts'
import { hearPhrase } from './wakePhrase.ts'

runModelsInThread()

/** The build puts the detector's own files there. */
const FILES = new URL('./detector/', document.baseURI).href

export const SAMPLE_RATE = 16_000
/** The shortest "no" takes longer. */
const SHORTEST_WORD_MS = 96

let detector: Promise<NonRealTimeVAD> | undefined

/** Loads the detector, which takes a moment the first time. */
export function loadDetector(): Promise<NonRealTimeVAD> {
  detector ??= NonRealTimeVAD.new({
    modelURL: `${FILES}silero_vad_legacy.onnx`,
    minSpeechMs: SHORTEST_WORD_MS,
  }).catch(error => {
    detector = undefined
    throw error
  })
  return detector
}

/** It hears one recording after the other. */
let work: Promise<unknown> = Promise.resolve()

/** Whether somebody speaks in a recording. Where nobody does, services invent sentences. */
export function hasSpeech(samples: Float32Array): Promise<boolean> {
  const answer = work.then(() => hear(samples))
  work = answer.catch(() => {})
  return answer
}

async function hear(samples: Float32Array): Promise<boolean> {
  const loaded = await loadDetector()
  try {
    for await (const _ of loaded.run(samples, SAMPLE_RATE)) return true
    return false
  } finally {
    loaded.frameProcessor.endSegment(() => {})
  }
}

/** Judges what an open microphone hears, step by step, until it is destroyed; that also closes the microphone. */
export const hearSteps = (
  stream: MediaStream,
  tell: (samples: Float32Array, score: number) => void,
): Promise<MicVAD> =>
  MicVAD.new({
    baseAssetPath: FILES,
    getStream: async () => stream,
    onFrameProcessed: ({ isSpeech }, samples) => tell(samples, isSpeech),
  })

export const listenForPhrase = (models: readonly Uint8Array[], tell: () => void) =>
  hearPhrase(ort, models, tell)

export const wavOf = (samples: Float32Array): Uint8Array<ArrayBuffer> =>
  new Uint8Array(utils.encodeWAV(samples, 1, SAMPLE_RATE, 1, 16))

export const asWav = (samples: Float32Array): Blob => new Blob([wavOf(samples)], { type: 'audio/wav' })
