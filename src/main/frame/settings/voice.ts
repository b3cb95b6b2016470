import type { VoiceConfig } from '../../../contract/index.ts'
import { jsonPref } from './jsonPref.ts'

const DEFAULTS: VoiceConfig = {
  voiceMode: 'off',
  voiceEnabled: false,
  voiceProviderId: '',
  voiceApiKeyId: '',
  sttProviderId: '',
  sttApiKeyId: '',
  voiceCharacterId: 'nova',
  pttEnabled: false,
  wakeEnabled: false,
  conversationTimeout: 10,
  speakAllReplies: false,
  bargeInEnabled: false,
}

export const { get: getVoiceConfig, set: setVoiceConfig } = jsonPref<VoiceConfig>('voice_config', stored => {
  const voiceMode = stored.voiceMode ?? 'off'
  const isOn = voiceMode !== 'off'
  // These switches only repeat what the mode says, for those who read them.
  return { ...DEFAULTS, ...stored, voiceMode, voiceEnabled: isOn, pttEnabled: isOn, wakeEnabled: false }
})
