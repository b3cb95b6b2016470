import { app, type BrowserWindow } from 'electron'
import { WAKE_OFF } from '../../../contract/voice.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { broadcastToRenderer, handle, handleOk, onReport, push } from '../../frame/messages/index.ts'
import { showNotification } from '../../frame/notifications/index.ts'
import { getVoiceConfig } from '../../frame/settings/index.ts'
import { getMainWindow, isAppEnding } from '../../frame/window/index.ts'
import { conversationPhase, dispatchToConversation, hearsMeeting, whenPhaseChanges } from './conversation.ts'

/** Only a click arms it, and only until the page or the application ends. */
let isArmed = false
/** What the page's detector was told last. */
let isRunning = false

export function registerWakeIpc(): void {
  handleOk('wake:arm', () => {
    const { voiceMode } = getVoiceConfig()
    if (voiceMode !== 'conversational') {
      throw new ExplainedError(`wake listening needs Conversational mode (current: '${voiceMode}')`)
    }
    setWakeArmed(true)
  })
  handle('wake:disarm', () => {
    setWakeArmed(false)
    return { ok: true }
  })
  handle('wake:status', () => ({ armed: isArmed }))
  onReport('wake:detected', () => {
    if (isArmed) dispatchToConversation({ type: 'doorOpen' })
  })
  whenPhaseChanges(sync)
  app.on('browser-window-created', (_event, window) => tellIfClosed(window))
}

/** Where the last window ends the application, that begins only after it has closed. */
const END_BEGINS_MS = 500
const CLOSED =
  'Kaelo hears it only while the main window is open. Open it and press the ear again. You can minimise it, but not close it.'

/** On macOS and Windows, the orb stays when the main window is closed, but nobody listens any more. */
function tellIfClosed(window: BrowserWindow): void {
  let wasArmed = false
  window.on('close', () => {
    wasArmed = isArmed && window === getMainWindow()
  })
  window.on('closed', () => {
    if (!wasArmed) return
    setTimeout(() => {
      if (!isAppEnding()) showNotification({ title: WAKE_OFF, body: CLOSED })
    }, END_BEGINS_MS)
  })
}

export function setWakeArmed(next: boolean): void {
  if (next === isArmed) return
  isArmed = next
  console.log(next ? '[Wake] ARMED for this session' : '[Wake] disarmed')
  broadcastToRenderer('wake:armedChanged', { armed: next })
  sync()
}

/** Within a conversation, nobody has to be woken. */
function sync(): void {
  const next = isArmed && conversationPhase() === 'closed' && !hearsMeeting()
  if (next === isRunning) return
  isRunning = next
  push(getMainWindow(), next ? 'wake:run' : 'wake:stop')
}
