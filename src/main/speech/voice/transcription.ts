import type { ProviderConfig, VoiceConfig } from '../../../contract/index.ts'
import { address } from '../../frame/addresses/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { getJson, HttpError } from '../../frame/http/index.ts'
import { getVoiceConfig } from '../../frame/settings/index.ts'
import { explainedFailure } from '../../models/asking/index.ts'
import { getApiKey, getKeyFailureReason } from '../../models/keys/index.ts'
import { listProviders, PROVIDER_DISPLAY_NAMES } from '../../models/providers/index.ts'

const MODEL = 'gpt-transcribe'
/** Long enough for a recording of five minutes to be sent. */
const TRANSCRIBE_MS = 60_000

const HINT = 'Use an OpenAI provider for speech-to-text — add one in Settings → Providers.'

/** Whose key is used, and what the user calls them. */
interface SttRoute {
  readonly keyId: string
  readonly label: string
}

type Settings = Pick<VoiceConfig, 'sttProviderId' | 'sttApiKeyId'>
type Provider = Pick<ProviderConfig, 'id' | 'vendor' | 'name' | 'enabled'>

/** Who turns speech into text: the provider of the settings, or else the first that can. */
export function resolveSttRoute(
  { sttProviderId, sttApiKeyId: keyId }: Settings,
  providers: readonly Provider[],
): SttRoute {
  if (keyId) {
    const id = sttProviderId || keyId
    const chosen =
      providers.find(provider => provider.id === sttProviderId) ??
      providers.find(provider => provider.id === keyId)
    if (chosen && chosen.vendor !== 'openai') {
      throw cannotTranscribe(chosen.name || PROVIDER_DISPLAY_NAMES[chosen.vendor])
    }
    if (!chosen && /openrouter/i.test(id)) throw cannotTranscribe('OpenRouter')
    return { keyId, label: chosen ? chosen.name || chosen.vendor : id }
  }
  const enabled = providers.filter(provider => provider.enabled)
  const openAI = enabled.find(({ vendor }) => vendor === 'openai')
  if (openAI) return { keyId: openAI.id, label: openAI.name || 'OpenAI' }
  throw new ExplainedError(
    enabled.some(({ vendor }) => vendor === 'openrouter')
      ? `OpenRouter is configured, but DuvevOV does not support speech-to-text through it yet (its audio models use a different request shape). ${HINT}`
      : `No speech-to-text provider is configured. ${HINT}`,
  )
}

const cannotTranscribe = (name: string) =>
  new ExplainedError(
    `DuvevOV does not support speech-to-text through ${name} yet. ${HINT} ${name} still works for chat and other capabilities.`,
  )

/**
 * The key of the service that turns speech into text. Fails where there is none, so that nothing is recorded in vain.
 */
export function transcriberKey(): string {
  const { keyId, label } = resolveSttRoute(getVoiceConfig(), listProviders())
  const key = getApiKey(keyId)
  if (key) return key
  switch (getKeyFailureReason(keyId)) {
    case 'undecryptable':
      throw new ExplainedError(
        `The speech-to-text key for ${label} is stored but could not be decrypted on this machine. Re-enter it in Settings → Providers.`,
      )
    case 'no-os-encryption':
      throw new ExplainedError(
        `The speech-to-text key for ${label} cannot be read because the OS keychain is locked.`,
      )
    default:
      throw new ExplainedError(
        `No speech-to-text API key is configured for ${label}. Add one in Settings → Providers.`,
      )
  }
}

/** The words of a recording; none if there are none in it. */
export async function transcribe(
  audioB64: string,
  mimeType: string,
  signal?: AbortSignal,
): Promise<{ transcript: string }> {
  const authorization = `Bearer ${transcriberKey()}`
  const form = new FormData()
  const sound = new Blob([Buffer.from(audioB64, 'base64')], { type: mimeType })
  // The service tells the kind of sound by the file's name alone.
  form.append('file', sound, `audio.${/webm|wav/.exec(mimeType)?.[0] ?? 'mp4'}`)
  form.append('model', MODEL)
  const service = 'OpenAI (speech-to-text)'
  const { text } = await getJson<{ text?: unknown }>(`${address('openai')}/v1/audio/transcriptions`, {
    service,
    headers: { authorization },
    body: form,
    signal,
    timeoutMs: TRANSCRIBE_MS,
  }).catch(error => {
    throw error instanceof HttpError && error.status ? explainedFailure(service, error) : error
  })
  if (typeof text === 'string') return { transcript: text.trim() }
  throw new ExplainedError(`${service} sent an answer without text. Try again later.`)
}
