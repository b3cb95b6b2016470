import type { ProviderFault, VoiceConfig, VoiceOption } from '../../../contract/index.ts'
import { generateChiefAudio, type KeyedProvider } from '../../agentWork/media/index.ts'
import { address } from '../../frame/addresses/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { getJson, HttpError, sendRequest } from '../../frame/http/index.ts'
import { getVoiceConfig, setVoiceConfig } from '../../frame/settings/index.ts'
import { getApiKey, hasUsableKey, setApiKey, unlessCalledOff } from '../../models/keys/index.ts'

const ELEVENLABS = 'elevenlabs'
/** How long the list of voices and the check of a key may take. */
const LOOK_MS = 10_000

const voice = (name: string, description: string): VoiceOption => ({
  voice_id: name.toLowerCase(),
  name,
  description,
  category: 'openai',
})

/** OpenRouter has others, which stand for these. */
const OPENAI_VOICES: readonly VoiceOption[] = [
  voice('Alloy', 'Neutral and balanced'),
  voice('Echo', 'Crisp and precise'),
  voice('Fable', 'Expressive storyteller'),
  voice('Onyx', 'Deep and authoritative'),
  voice('Nova', 'Warm and natural'),
  voice('Shimmer', 'Gentle and calm'),
]

/** Who speaks for the chief: the provider of the voice settings, if its key is there. */
export function buildTTSProviders({ voiceProviderId, voiceApiKeyId }: VoiceConfig): KeyedProvider[] {
  const apiKey = voiceProviderId && voiceApiKeyId ? getApiKey(voiceApiKeyId) : null
  return apiKey ? [{ id: voiceProviderId, vendor: voiceProviderId, apiKey }] : []
}

/** The voice settings for pages. A provider whose key is gone, since it was removed, doesn't count as connected. */
export function voiceConfig(): VoiceConfig {
  const config = getVoiceConfig()
  return hasUsableKey(config.voiceApiKeyId) ? config : { ...config, voiceProviderId: '', voiceApiKeyId: '' }
}

/** A failure that would meet every further sentence, too, so that the user would wait for each in vain. */
export class SpeechRefused extends ExplainedError {}

const LASTING: readonly (ProviderFault | undefined)[] = [
  'key',
  'credit',
  'model',
  'busy',
  'absent',
  'unreachable',
]

/** Speaks one sentence. Where the chosen voice has ended, the account's first one takes its place for good. */
export async function speakSentence(text: string, signal: AbortSignal): Promise<Buffer> {
  const { voiceCharacterId } = getVoiceConfig()
  const providers = buildTTSProviders(getVoiceConfig())
  let speech = await generateChiefAudio(text, voiceCharacterId, providers, signal)
  if (!speech.success && speech.fault === 'model' && providers[0]?.vendor === ELEVENLABS) {
    const first = await chooseKnownVoice(listElevenLabsVoices(providers[0]?.apiKey ?? ''))
    if (first !== voiceCharacterId) speech = await generateChiefAudio(text, first, providers, signal)
  }
  if (speech.success) return speech.audioBuffer
  throw new (LASTING.includes(speech.fault) ? SpeechRefused : ExplainedError)(speech.error)
}

const SAMPLE_LENGTH = 200

/** Speaks the start of a text in a voice that need not be the chosen one. Answers the clip, an MP3 file. */
export async function speakSample(text: string, voiceId: string): Promise<{ audioB64: string }> {
  const providers = buildTTSProviders(getVoiceConfig())
  const speech = await generateChiefAudio(text.slice(0, SAMPLE_LENGTH), voiceId, providers)
  if (!speech.success) throw new ExplainedError(speech.error)
  return { audioB64: speech.audioBuffer.toString('base64') }
}

/** Has a provider speak from now on: one of the models' with the key that it has, or ElevenLabs with a new one. */
export async function connectProvider(provider: string, keyId: string, apiKey: string): Promise<void> {
  if (provider !== ELEVENLABS) {
    if (!getApiKey(keyId)) throw new ExplainedError('No key found for the selected provider')
    setVoiceConfig({ voiceProviderId: provider, voiceApiKeyId: keyId })
    return
  }
  const key = apiKey.trim()
  if (!key) throw new ExplainedError('API key required for ElevenLabs')
  await unlessCalledOff(keyId, () => checkElevenLabsKey(key))
  const voices = listElevenLabsVoices(key)
  await unlessCalledOff(keyId, () => voices.catch(requireOwnVoice))
  setApiKey(keyId, key)
  setVoiceConfig({ voiceProviderId: provider, voiceApiKeyId: keyId })
  await chooseKnownVoice(voices).catch(error =>
    console.warn('[Voice] The voices could not be listed:', error),
  )
}

/** Where a key may not list the voices, only one that was chosen before can speak, and none of OpenAI’s. */
function requireOwnVoice(cause: unknown): void {
  const { voiceCharacterId } = getVoiceConfig()
  const isOwn = OPENAI_VOICES.every(({ voice_id }) => voice_id !== voiceCharacterId)
  if (isOwn || !(cause instanceof HttpError) || cause.status !== 401) return
  throw new ExplainedError(
    'This key may not list your voices, so Kaelo would have none. Allow it “Voices: Read” at ElevenLabs, then connect again.',
    undefined,
    { cause },
  )
}

async function checkElevenLabsKey(key: string): Promise<void> {
  const url = `${address(ELEVENLABS)}/v1/user/subscription`
  const answer = await sendRequest(url, { headers: { 'xi-api-key': key }, timeoutMs: LOOK_MS }).catch(
    cause => {
      throw new ExplainedError('Cannot reach ElevenLabs — check your internet connection', undefined, {
        cause,
      })
    },
  )
  const reason = await answer.text().catch(() => '')
  // ElevenLabs has keys that may speak, but not read their own account.
  if (answer.ok || (answer.status === 401 && reason.includes('missing_permissions'))) return
  throw new ExplainedError(`ElevenLabs key rejected (HTTP ${answer.status}) — check the key and try again`)
}

/** Keeps the chosen voice if the account has it. Otherwise its first one is chosen. */
async function chooseKnownVoice(listed: Promise<VoiceOption[]>): Promise<string> {
  const voices = await listed
  const chosen = getVoiceConfig().voiceCharacterId
  const known = voices.find(({ voice_id }) => voice_id === chosen) ?? voices[0]
  if (!known) throw new ExplainedError('Your ElevenLabs account has no voice. Add one there, then try again.')
  if (known.voice_id !== chosen) setVoiceConfig({ voiceCharacterId: known.voice_id })
  return known.voice_id
}

/** The voices that can be chosen from. */
export async function fetchVoices(): Promise<{ voices: VoiceOption[] }> {
  const { voiceProviderId, voiceApiKeyId } = getVoiceConfig()
  if (!voiceProviderId || !voiceApiKeyId) throw new ExplainedError('No voice provider configured')
  if (voiceProviderId !== ELEVENLABS) return { voices: [...OPENAI_VOICES] }
  const key = getApiKey(voiceApiKeyId)
  if (!key) throw new ExplainedError('ElevenLabs key not found')
  return { voices: await listElevenLabsVoices(key) }
}

type ListedVoice = Pick<VoiceOption, 'voice_id' | 'name'> & Partial<VoiceOption>

async function listElevenLabsVoices(key: string): Promise<VoiceOption[]> {
  const { voices = [] } = await getJson<{ voices?: ListedVoice[] }>(`${address(ELEVENLABS)}/v1/voices`, {
    service: 'ElevenLabs',
    headers: { 'xi-api-key': key },
    timeoutMs: LOOK_MS,
  })
  return voices.map(({ voice_id, name, description = null, category = 'premade' }) => ({
    voice_id,
    name,
    description,
    category,
  }))
}
