import { address } from '../addresses/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { isSpeech } from './formats.ts'
import { httpsRequest, type VendorAnswer } from './httpsRequest.ts'
import { type KeyedProvider, providerOf } from './keys.ts'
import { resultOf, type SpeechGenResult } from './results.ts'

/** The voices that OpenAI and OpenRouter share. */
export const VALID_VOICES: readonly string[] = ['alloy', 'echo', 'fable', 'onyx', 'nova', 'shimmer']
const USUAL_VOICE = 'nova'

const NO_PROVIDER = { success: false, error: 'NO_TTS_PROVIDER' } as const

export async function generateAudio(
  text: string,
  providers: readonly KeyedProvider[],
  voice = USUAL_VOICE,
): Promise<SpeechGenResult> {
  const openai = providerOf(providers, 'openai')
  if (openai) return generateWithOpenAI(openai.apiKey, text, voice)
  const openrouter = providerOf(providers, 'openrouter')
  if (openrouter) return generateWithOpenRouter(openrouter.apiKey, text, voice)
  return NO_PROVIDER
}

/** Speaks as the chief: ElevenLabs has voices of its own, the others fall back to the usual one. */
export async function generateChiefAudio(
  text: string,
  voice: string,
  providers: readonly KeyedProvider[],
): Promise<SpeechGenResult> {
  const elevenlabs = providerOf(providers, 'elevenlabs')
  if (elevenlabs) return generateWithElevenLabs(elevenlabs.apiKey, voice, text)
  return generateAudio(text, providers, VALID_VOICES.includes(voice) ? voice : USUAL_VOICE)
}

export function generateWithOpenAI(
  apiKey: string,
  text: string,
  voice = USUAL_VOICE,
): Promise<SpeechGenResult> {
  return speak({
    vendor: 'OpenAI',
    provider: 'openai',
    model: 'tts-1',
    url: `${address('openai')}/v1/audio/speech`,
    headers: { authorization: `Bearer ${apiKey}` },
    json: { model: 'tts-1', input: start(text, 4096), voice, response_format: 'mp3', speed: 1 },
  })
}

export function generateWithOpenRouter(
  apiKey: string,
  text: string,
  voice = USUAL_VOICE,
): Promise<SpeechGenResult> {
  return speak({
    vendor: 'OpenRouter',
    provider: 'openrouter',
    model: 'tts-1',
    url: `${address('openrouter')}/api/v1/audio/speech`,
    headers: { authorization: `Bearer ${apiKey}`, 'http-referer': 'DuvevOV' },
    json: { model: 'openai/tts-1', input: start(text, 4096), voice, response_format: 'mp3' },
  })
}

export function generateWithElevenLabs(
  apiKey: string,
  voiceId: string,
  text: string,
): Promise<SpeechGenResult> {
  const model = 'eleven_multilingual_v2'
  return speak({
    vendor: 'ElevenLabs',
    provider: 'elevenlabs',
    model,
    url: `${address('elevenlabs')}/v1/text-to-speech/${encodeURIComponent(voiceId)}`,
    headers: { 'xi-api-key': apiKey, accept: 'audio/mpeg' },
    json: {
      text: start(text, 5000),
      model_id: model,
      voice_settings: { stability: 0.5, similarity_boost: 0.75 },
    },
  })
}

/** As much as a vendor takes, without half a character at the end. */
const start = (text: string, length: number) => text.slice(0, length).toWellFormed()

interface Speech {
  readonly vendor: string
  readonly provider: string
  readonly model: string
  readonly url: string
  readonly headers: Readonly<Record<string, string>>
  readonly json: unknown
}

function speak({ vendor, provider, model, url, headers, json }: Speech): Promise<SpeechGenResult> {
  return resultOf(`${vendor} speech`, async () => {
    const answer = await httpsRequest(url, { headers, json })
    if (answer.status !== 200) throw new ExplainedError(reasonOf(vendor, answer))
    const { body } = answer
    if (!isSpeech(body)) {
      throw new ExplainedError(`${vendor} sent a file that is no speech (${body.length} bytes). Try again.`)
    }
    return { audioBuffer: body, provider, model }
  })
}

function reasonOf(vendor: string, { status, body }: VendorAnswer): string {
  try {
    const { error, detail } = JSON.parse(body.toString())
    return (error ?? detail)?.message || `${vendor} TTS failed (${status})`
  } catch {
    return `${vendor} TTS failed: ${status}`
  }
}
