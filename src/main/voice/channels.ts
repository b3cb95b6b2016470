import type { VoiceConfig } from '../../contract/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { getApiKey } from '../keys/index.ts'
import { generateChiefAudio, type KeyedProvider } from '../media/index.ts'
import { broadcastToRenderer, handle, handleSuccess } from '../messages/index.ts'
import { getVoiceConfig, setVoiceConfig } from '../settings/index.ts'

export function registerVoiceHandlers(): void {
  handle('voice:getConfig', getVoiceConfig)
  handle('voice:setConfig', applyVoiceConfigChange)
  handleSuccess('voice:testTTS', speakSample)
}

/** The one way in which pages change the voice settings. Answers them as they are stored. */
function applyVoiceConfigChange(patch: Partial<VoiceConfig>): VoiceConfig {
  setVoiceConfig(patch)
  const config = getVoiceConfig()
  if (patch.voiceMode !== undefined) {
    broadcastToRenderer('voice:modeChanged', { voiceMode: config.voiceMode })
  }
  return config
}

const SAMPLE_LENGTH = 200

/** Speaks the start of a text in a voice that need not be the chosen one. Answers the clip, an MP3 file. */
async function speakSample(text: string, voice: string): Promise<{ audioB64: string }> {
  const providers = buildTTSProviders(getVoiceConfig())
  const speech = await generateChiefAudio(text.slice(0, SAMPLE_LENGTH), voice, providers)
  if (!speech.success) throw new ExplainedError(speech.error)
  return { audioB64: speech.audioBuffer.toString('base64') }
}

/** Who speaks for the chief: the provider of the voice settings, if its key is there. */
function buildTTSProviders({ voiceProviderId, voiceApiKeyId }: VoiceConfig): KeyedProvider[] {
  const apiKey = voiceProviderId && voiceApiKeyId ? getApiKey(voiceApiKeyId) : null
  return apiKey ? [{ id: voiceProviderId, vendor: voiceProviderId, apiKey }] : []
}
