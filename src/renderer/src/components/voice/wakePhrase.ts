import type { InferenceSession, Tensor } from 'onnxruntime-web'

/** Three models that work one after the other: from sound to spectrum, to features, to the phrase. */
export const WAKE_FILES = ['melspectrogram.onnx', 'embedding_model.onnx', 'hey_kaelo.onnx'] as const

type Runtime = Pick<typeof import('onnxruntime-web'), 'InferenceSession' | 'Tensor'>

const STEP = 1280
/** How many earlier samples the first model needs. */
const BEFORE = 480
const BANDS = 32
const ROWS = 76
const TRAITS = 96
/** The models rest while nobody speaks, since they would keep the computer busy all day. */
const NOBODY = 0.05
const REST_AFTER = 16_000
/** What they get first when somebody speaks again: enough to judge the first word. */
const KEPT = 38_400
/** How sure the detector has to be, if the user has switched it on. The phrase's model is made for this. */
const SURE = 0.5
/** The same where it listens unasked. It then rather misses a call than it takes other words for one. */
export const VERY_SURE = 0.68

/**
 * Listens for a phrase in sound at 16 kHz, which comes in pieces of any length. `tell` is called once for each time
 * that it is said.
 */
export async function hearPhrase(
  { InferenceSession, Tensor }: Runtime,
  models: readonly Uint8Array[],
  tell: () => void,
  least = SURE,
) {
  const sessions = await Promise.all(models.map(model => InferenceSession.create(model)))
  const [spectrum, embedding, phrase] = sessions as [InferenceSession, InferenceSession, InferenceSession]
  const [shape] = phrase.inputMetadata
  const needed = Number((shape?.isTensor && shape.shape[1]) || 16)

  let sound: number[] = new Array(BEFORE).fill(0)
  let rows: number[] = []
  let traits: number[] = []
  let work = Promise.resolve()
  /** How long nobody has spoken, in samples. At first it is as if that was long, or the first words would be missed. */
  let quiet = REST_AFTER
  let waiting: Float32Array[] = [new Float32Array(KEPT)]
  /** Whether some sound was left out before what waits. */
  let isCut = false

  async function run(model: InferenceSession, values: number[], ...size: number[]): Promise<number[]> {
    const [input = ''] = model.inputNames
    const [output = ''] = model.outputNames
    const answer = await model.run({ [input]: new Tensor('float32', Float32Array.from(values), size) })
    const { data } = answer[output] as Tensor
    return [...(data as Float32Array)]
  }

  async function step(): Promise<void> {
    const heard = sound.slice(0, BEFORE + STEP)
    sound = sound.slice(STEP)
    const next = await run(spectrum, heard, 1, heard.length)
    rows = [...rows, ...next.map(value => value / 10 + 2)].slice(-ROWS * BANDS)
    if (rows.length < ROWS * BANDS) return
    traits = [...traits, ...(await run(embedding, rows, 1, ROWS, BANDS, 1))].slice(-needed * TRAITS)
    if (traits.length < needed * TRAITS) return
    const [score = 0] = await run(phrase, traits, 1, needed, TRAITS)
    if (score < least) return
    traits = []
    tell()
  }

  async function judge(pieces: readonly Float32Array[]): Promise<void> {
    for (const samples of pieces) {
      // The models expect whole numbers, as sound files have them.
      for (const sample of samples) sound.push(sample * 32_767)
      while (sound.length >= BEFORE + STEP) await step()
    }
  }

  return {
    /** `score` is the probability that the samples are speech. */
    hear(samples: Float32Array, score = 1): Promise<void> {
      quiet = score < NOBODY ? quiet + samples.length : 0
      waiting.push(samples)
      if (quiet > REST_AFTER) {
        if (waiting.length * samples.length > KEPT) {
          waiting.shift()
          isCut = true
        }
        return work
      }
      const [pieces, isNew] = [waiting, isCut]
      waiting = []
      isCut = false
      work = work.then(() => {
        if (isNew) [sound, rows, traits] = [new Array(BEFORE).fill(0), [], []]
        return judge(pieces)
      })
      return work
    },
    async release(): Promise<void> {
      await work
      for (const session of sessions) await session.release()
    },
  }
}
