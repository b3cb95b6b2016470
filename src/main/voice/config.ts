import type { VoiceConfig } from '../../contract/index.ts'
import { broadcastToRenderer } from '../messages/index.ts'
import { getVoiceConfig, setVoiceConfig } from '../settings/index.ts'

/** The one way in which pages change the voice settings. Answers them as they are stored. */
export function applyVoiceConfigChange(patch: Partial<VoiceConfig>): VoiceConfig {
  setVoiceConfig(patch)
  const config = getVoiceConfig()
  if (patch.voiceMode !== undefined) {
    broadcastToRenderer('voice:modeChanged', { voiceMode: config.voiceMode })
  }
  return config
}
