import type { VoiceConfig, VoiceMode } from '../../contract/index.ts'
import { broadcastToRenderer } from '../messages/index.ts'
import { getVoiceConfig, setVoiceConfig } from '../settings/index.ts'

const MODES: readonly VoiceMode[] = ['off', 'ptt', 'conversational']

/** The one way in which pages change the voice settings. Answers them as they are stored. */
export function applyVoiceConfigChange(patch: Partial<VoiceConfig>): VoiceConfig {
  check(patch)
  setVoiceConfig(patch)
  const config = getVoiceConfig()
  if (patch.voiceMode !== undefined) {
    broadcastToRenderer('voice:modeChanged', { voiceMode: config.voiceMode })
  }
  return config
}

function check(patch: Partial<VoiceConfig>): void {
  const stored = new Map<string, unknown>(Object.entries(getVoiceConfig()))
  for (const [field, value] of Object.entries(patch)) {
    if (value !== undefined && typeof value !== typeof stored.get(field)) {
      throw new TypeError(`The voice settings take no such value for '${field.slice(0, 40)}'.`)
    }
  }
  if (patch.voiceMode !== undefined && !MODES.includes(patch.voiceMode)) {
    throw new TypeError(`The voice mode is one of ${MODES.join(', ')}.`)
  }
}
