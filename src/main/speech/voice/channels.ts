import { app, type BrowserWindow } from 'electron'
import type { VoiceConfig } from '../../../contract/index.ts'
import { REFUSALS } from '../../../contract/voice.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { broadcastToRenderer, handle, handleOk, handleSuccess, onReport } from '../../frame/messages/index.ts'
import { isOrbWindow, sendOverlayEvent } from '../../frame/orb/index.ts'
import { getVoiceConfig, setVoiceConfig } from '../../frame/settings/index.ts'
import { getMainWindow, openMainWindow } from '../../frame/window/index.ts'
import { registerSessionIpc } from './activeSession.ts'
import { dispatchToConversation, hearsMeeting } from './conversation.ts'
import { answerPresses, endHold, followPage } from './presses.ts'
import { connectProvider, fetchVoices, speakSample, voiceConfig } from './provider.ts'
import {
  addToStream,
  cancelStream,
  endStream,
  playbackEnded,
  silenceKaelo,
  speakWhole,
  startStream,
} from './replies.ts'
import { talkKeys } from './talkShortcut.ts'
import { transcribe, transcriberKey } from './transcription.ts'
import { setWakeArmed } from './wake.ts'

/** Stops the recognition under way. Each cancellation puts a new one in its place. */
let wanted = new AbortController()

export function registerVoiceHandlers(): void {
  handle('voice:getConfig', voiceConfig)
  handle('voice:setConfig', applyVoiceConfigChange)
  handleSuccess('voice:testTTS', speakSample)
  handleOk('voice:canHear', () => {
    if (!getVoiceConfig().voiceEnabled) throw new ExplainedError(REFUSALS['voice-mode-off'])
    expectNoMeeting()
    transcriberKey()
  })
  handleSuccess('voice:stt', (audioB64, mimeType) => {
    expectNoMeeting()
    return transcribe(audioB64, mimeType, wanted.signal)
  })
  onReport('voice:dropSpeech', () => {
    wanted.abort()
    wanted = new AbortController()
    dispatchToConversation({ type: 'cancelled' })
  })
  handle('voice:talkKeys', talkKeys)
  handleSuccess('voice:speak', text => {
    expectNoMeeting()
    return speakWhole(text)
  })
  // In a meeting, only answers to its own questions are heard.
  handle('voice:speakStreamStart', () =>
    hearsMeeting() ? { ok: false, error: 'MEETING_MODE_ACTIVE' } : startStream(),
  )
  handle('voice:speakStreamText', addToStream)
  handle('voice:speakStreamEnd', endStream)
  handle('voice:speakStreamCancel', cancelStream)
  onReport('voice:ttsPlaybackEnded', playbackEnded)
  onReport('voice:needsUser', openMainWindow)
  handleSuccess('voice:connectProvider', connectProvider)
  handleSuccess('voice:fetchVoices', fetchVoices)
  onReport('voice:micLevels', levels => sendOverlayEvent('chief:micLevels', levels))
  onReport('voice:notice', notice => sendOverlayEvent('chief:notice', notice))
  registerSessionIpc()
  answerPresses()
  app.on('browser-window-created', (_event, window) => silenceWithPageOf(window))
}

/** When a page is gone or loaded anew, nobody plays its replies any more, and it can't always say so itself. */
function silenceWithPageOf(window: BrowserWindow): void {
  const letGo = () => endHold(window)
  const isGone = () => {
    letGo()
    if (window === getMainWindow()) followPage(false)
    else if (isOrbWindow(window)) silenceKaelo()
  }
  window.webContents.on('did-navigate', isGone)
  window.webContents.on('render-process-gone', isGone)
  // The button may be let go where the page can't notice, such as behind a locked screen.
  window.on('blur', letGo)
  window.on('closed', letGo)
}

/** What is said in a meeting stays on this computer. */
function expectNoMeeting(): void {
  if (hearsMeeting()) throw new ExplainedError('MEETING_MODE_ACTIVE', REFUSALS['meeting-recording'])
}

/** The one way in which pages change the voice settings. Answers them as they are stored. */
function applyVoiceConfigChange(patch: Partial<VoiceConfig>): VoiceConfig {
  setVoiceConfig(patch)
  const config = getVoiceConfig()
  if (patch.voiceMode !== undefined) {
    if (config.voiceMode !== 'conversational') {
      setWakeArmed(false)
      dispatchToConversation({ type: 'doorClose' })
    }
    if (!config.voiceEnabled) silenceKaelo()
    broadcastToRenderer('voice:modeChanged', { voiceMode: config.voiceMode })
    sendOverlayEvent('chief:notice', null)
  }
  return voiceConfig()
}
