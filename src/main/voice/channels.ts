import { handle, handleSuccess } from '../messages/index.ts'
import { getVoiceConfig } from '../settings/index.ts'
import { applyVoiceConfigChange } from './config.ts'
import { speakSample } from './sample.ts'

export function registerVoiceHandlers(): void {
  handle('voice:getConfig', getVoiceConfig)
  handle('voice:setConfig', applyVoiceConfigChange)
  handleSuccess('voice:testTTS', speakSample)
}
