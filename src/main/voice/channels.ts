import { app, type BrowserWindow } from 'electron'
import type { VoiceConfig } from '../../contract/index.ts'
import { broadcastToRenderer, handle, handleSuccess, onReport } from '../messages/index.ts'
import { isOrbWindow } from '../orb/index.ts'
import { getVoiceConfig, setVoiceConfig } from '../settings/index.ts'
import { getMainWindow } from '../window/index.ts'
import { answerPresses } from './presses.ts'
import { connectProvider, fetchVoices, speakSample } from './provider.ts'
import {
  addToStream,
  cancelStream,
  endStream,
  playbackEnded,
  silence,
  speakWhole,
  startStream,
} from './replies.ts'

export function registerVoiceHandlers(): void {
  handle('voice:getConfig', getVoiceConfig)
  handle('voice:setConfig', applyVoiceConfigChange)
  handleSuccess('voice:testTTS', speakSample)
  handleSuccess('voice:speak', speakWhole)
  handle('voice:speakStreamStart', startStream)
  handle('voice:speakStreamText', addToStream)
  handle('voice:speakStreamEnd', endStream)
  handle('voice:speakStreamCancel', cancelStream)
  onReport('voice:ttsPlaybackEnded', playbackEnded)
  onReport('voice:sessionState', isActive => {
    // The page that had it read aloud has gone, or was loaded anew.
    if (!isActive) silence()
  })
  handleSuccess('voice:connectProvider', connectProvider)
  handleSuccess('voice:fetchVoices', fetchVoices)
  answerPresses()
  app.on('browser-window-created', (_event, window) => silenceWithPageOf(window))
}

/** A page that is gone, or loaded anew, neither has a reply read aloud any more nor plays one. It can't always say so. */
function silenceWithPageOf(window: BrowserWindow): void {
  const isConcerned = () => window === getMainWindow() || isOrbWindow(window)
  window.webContents.on('did-navigate', () => isConcerned() && silence())
  window.webContents.on('render-process-gone', () => isConcerned() && silence())
}

/** The one way in which pages change the voice settings. Answers them as they are stored. */
function applyVoiceConfigChange(patch: Partial<VoiceConfig>): VoiceConfig {
  setVoiceConfig(patch)
  const config = getVoiceConfig()
  if (patch.voiceMode !== undefined) {
    if (!config.voiceEnabled) silence()
    broadcastToRenderer('voice:modeChanged', { voiceMode: config.voiceMode })
  }
  return config
}
