import type { ProviderFault, SuccessResult } from '../../../contract/index.ts'
import { address } from '../../frame/addresses/index.ts'
import { ExplainedError, forUser } from '../../frame/errors/index.ts'
import { HttpError } from '../../frame/http/index.ts'
import { VendorFailure } from '../../models/asking/index.ts'
import { makeWithCurrentModel } from './currentModel.ts'
import { isSpeech } from './formats.ts'
import { fetchBytes, type Order } from './vendors.ts'

/** OpenAI's voices, and those that stand for them at OpenRouter, where each model has voices of its own. */
const VOICES = { alloy: 'ara', echo: 'rex', fable: 'leo', onyx: 'sal', nova: 'eve', shimmer: 'ara' } as const
type Voice = keyof typeof VOICES
const USUAL_VOICE = 'nova'

/** The most characters that vendors take at once. */
export const MOST_SPOKEN = 4096

/** A vendor, with its key from the voice settings. */
export interface KeyedProvider {
  readonly id: string
  readonly vendor: string
  readonly apiKey: string
}

type SpeechGenResult = SuccessResult<
  { audioBuffer: Buffer; provider: string; model: string },
  { fault?: ProviderFault }
>

/** How long a spoken sentence may take. It usually takes a second or two, and somebody waits for it. */
const SENTENCE_MS = 30_000

/** Speaks as the chief: ElevenLabs has voices of its own, the others fall back to the usual one. Never fails. */
export async function generateChiefAudio(
  text: string,
  voice: string,
  providers: readonly KeyedProvider[],
  signal?: AbortSignal,
): Promise<SpeechGenResult> {
  const keyOf = (name: string) => providers.find(({ vendor }) => vendor.toLowerCase().includes(name))?.apiKey
  const elevenlabs = keyOf('elevenlabs')
  const vendor = (['openai', 'openrouter'] as const).find(keyOf)
  const known = Object.hasOwn(VOICES, voice) ? (voice as Voice) : USUAL_VOICE
  try {
    if (elevenlabs) {
      const model = 'eleven_multilingual_v2'
      const audioBuffer = await speakWithElevenLabs(elevenlabs, model, text, voice, signal)
      return { success: true, audioBuffer, provider: 'elevenlabs', model }
    }
    if (!vendor) return { success: false, error: 'NO_TTS_PROVIDER' }
    const order = { vendor, apiKey: keyOf(vendor) ?? '', signal, timeoutMs: SENTENCE_MS }
    const { bytes, model } = await makeWithCurrentModel('tts', order, made => speak(made, text, known))
    return { success: true, audioBuffer: bytes, provider: vendor, model }
  } catch (error) {
    if (signal?.aborted) return { success: false, error: 'The speech was stopped.' }
    const fault = faultOf(error)
    const isWithoutModel = !elevenlabs && fault === 'model'
    return {
      success: false,
      error: isWithoutModel ? noLongerSpeaks(vendor) : why(error, Boolean(elevenlabs)),
      fault,
    }
  }
}

function faultOf(error: unknown): ProviderFault | undefined {
  if (error instanceof VendorFailure) return error.fault
  return error instanceof HttpError ? 'unreachable' : undefined
}

/** Why speech has failed. The key of ElevenLabs is entered in the connections, not with the providers of models. */
function why(error: unknown, isElevenLabs: boolean): string {
  const sentence = forUser(error, 'speech')
  return isElevenLabs ? sentence.replace('Settings → Providers', 'Settings → Connections') : sentence
}

const noLongerSpeaks = (vendor?: string) =>
  vendor === 'openai'
    ? 'OpenAI has no model any more that speaks. Connect ElevenLabs or OpenRouter in Settings → Connections.'
    : 'OpenRouter has no model any more that speaks. Connect ElevenLabs in Settings → Connections.'

export function speak(
  { vendor, apiKey, model, signal, timeoutMs }: Order,
  text: string,
  voice: Voice = USUAL_VOICE,
): Promise<Buffer> {
  const isOpenAI = vendor === 'openai'
  return speech(
    isOpenAI ? `${address('openai')}/v1/audio/speech` : `${address('openrouter')}/api/v1/audio/speech`,
    {
      service: `${isOpenAI ? 'OpenAI' : 'OpenRouter'} (${model})`,
      signal,
      timeoutMs,
      headers: { authorization: `Bearer ${apiKey}`, ...(!isOpenAI && { 'http-referer': 'DuvevOV' }) },
      json: {
        model,
        input: start(text, MOST_SPOKEN),
        voice: isOpenAI ? voice : VOICES[voice],
        response_format: 'mp3',
        ...(isOpenAI && { speed: 1 }),
      },
    },
  )
}

const speakWithElevenLabs = (
  apiKey: string,
  model: string,
  text: string,
  voiceId: string,
  signal?: AbortSignal,
): Promise<Buffer> =>
  speech(`${address('elevenlabs')}/v1/text-to-speech/${encodeURIComponent(voiceId)}`, {
    service: `ElevenLabs (${model})`,
    signal,
    timeoutMs: SENTENCE_MS,
    headers: { 'xi-api-key': apiKey, accept: 'audio/mpeg' },
    json: {
      text: start(text, 5000),
      model_id: model,
      voice_settings: { stability: 0.5, similarity_boost: 0.75 },
    },
  })

/** The beginning of a text, without half a character at its end. */
const start = (text: string, length: number) => text.slice(0, length).toWellFormed()

async function speech(...[url, request]: Parameters<typeof fetchBytes>): Promise<Buffer> {
  const bytes = await fetchBytes(url, request)
  if (isSpeech(bytes)) return bytes
  throw new ExplainedError(
    `${request.service} sent a file that is no speech (${bytes.length} bytes). Try again.`,
  )
}
