import { app } from 'electron'
import { handle, onReport, push } from '../messages/index.ts'
import { broadcastChiefState, chiefState, setOverlayState, showMicrophone } from '../orb/index.ts'
import { getVoiceConfig } from '../settings/index.ts'
import { getMainWindow, openMainWindow } from '../window/index.ts'
import { conversationPhase, dispatch, pauseForTalk, registerConversationIpc } from './conversation.ts'
import { silence } from './replies.ts'
import { registerWakeIpc, setWakeArmed } from './wake.ts'

let refusal: string | null = null
/** Whether the main window is past its sign-in: its page has the microphone. */
let hasPage = false

/** What a press on the orb leads to, and what the main window's microphone does. */
export function answerPresses(): void {
  onReport('voice:sessionState', followPage)
  onReport('voice:pttState', microphone)
  onReport('voice:orbPtt', isPressed => {
    const reason = whyDeaf()
    if (!reason) push(getMainWindow(), 'chief:orbPtt', isPressed)
    else if (isPressed) openWith(reason)
  })
  registerConversationIpc()
  registerWakeIpc()
  onReport('conversation:doorToggle', toggleConversation)
  handle('conversation:refusal', () => {
    const reason = refusal
    refusal = null
    return reason
  })
}

/** What the page before had read aloud and recorded has gone with it. */
export function followPage(isThere: boolean): void {
  hasPage = isThere
  setWakeArmed(false)
  dispatch({ type: 'doorClose' })
  silence()
  microphone(false)
}

function toggleConversation(): void {
  const isOpen = conversationPhase() !== 'closed'
  const reason = isOpen ? null : (whyDeaf() ?? (isHandsFree() ? null : 'voice-mode-ptt'))
  if (reason) openWith(reason)
  else dispatch({ type: isOpen ? 'doorClose' : 'doorOpen' })
}

const isHandsFree = () => getVoiceConfig().voiceMode === 'conversational'

function whyDeaf(): string | null {
  if (!getVoiceConfig().voiceEnabled) return 'voice-mode-off'
  return hasPage && getMainWindow() ? null : 'no-page'
}

/** What the chief did when the user began to speak; null while the microphone is closed. */
let before: ReturnType<typeof chiefState> | null = null

function microphone(isOpen: boolean): void {
  if (isOpen === (before !== null)) return
  if (isOpen) {
    silence()
    before = chiefState()
    setOverlayState('listening')
    broadcastChiefState('listening', { intensity: 0.8, context: 'ptt' })
  } else {
    // Something else may have come since.
    if (before && chiefState() === 'listening') broadcastChiefState(before, { context: 'ptt-release' })
    before = null
  }
  pauseForTalk(isOpen)
  showMicrophone('talk', isOpen)
}

/** Brings up the main window, which says why nobody listens. It may have to open and see to the sign-in first. */
function openWith(reason: string): void {
  refusal = reason
  openMainWindow()
  // A press on the orb leaves another application active, whose windows would stay in front.
  if (process.platform === 'darwin') app.focus({ steal: true })
  push(getMainWindow(), 'conversation:announce', { reason })
}
