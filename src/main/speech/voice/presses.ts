import type { BrowserWindow } from 'electron'
import { REFUSALS, type Refusal } from '../../../contract/voice.ts'
import { handle, onReport, onReportWithWindow, push } from '../../frame/messages/index.ts'
import {
  broadcastChiefState,
  chiefState,
  isOrbWindow,
  sendOverlayEvent,
  setOverlayState,
  showMicrophone,
} from '../../frame/orb/index.ts'
import { getVoiceConfig } from '../../frame/settings/index.ts'
import { getMainWindow, openMainWindow } from '../../frame/window/index.ts'
import { setActiveSession } from './activeSession.ts'
import {
  conversationPhase,
  dispatchToConversation,
  hearsMeeting,
  pauseForTalk,
  registerConversationIpc,
} from './conversation.ts'
import { silenceKaelo } from './replies.ts'
import { registerWakeIpc, setWakeArmed } from './wake.ts'

let refusal: Refusal | null = null
/** Whether the main window's page is past the sign-in. Only that page can use the microphone. */
let hasPage = false

/** What a press on the orb leads to, and what the main window's microphone does. */
export function answerPresses(): void {
  onReport('voice:sessionState', followPage)
  onReport('voice:pttState', microphone)
  onReportWithWindow('voice:orbPtt', (window, isPressed) => {
    if (isPressed) hold(window)
    else endHold(window)
  })
  registerConversationIpc()
  registerWakeIpc()
  onReportWithWindow('conversation:doorToggle', toggleConversation)
  handle('conversation:refusal', () => {
    const reason = refusal
    refusal = null
    return reason
  })
}

/** The main window's page has come, or is gone. What the one before was saying and recording ends with it. */
export function followPage(isThere: boolean): void {
  hasPage = isThere
  if (!isThere) setActiveSession(null)
  setWakeArmed(false)
  dispatchToConversation({ type: 'doorClose' })
  silenceKaelo()
  microphone(false)
}

/** The window whose orb or button the user holds to talk. */
let holder: BrowserWindow | null = null

function hold(window: BrowserWindow | null): void {
  const reason = whyDeaf()
  if (reason) {
    refuse(window, reason)
    return
  }
  holder = window
  push(getMainWindow(), 'chief:orbPtt', true)
}

/** The button was let go, or the window that has it is gone. A recording that another window has begun goes on. */
export function endHold(window: BrowserWindow | null): void {
  if (!holder || holder !== window) return
  holder = null
  push(getMainWindow(), 'chief:orbPtt', false)
}

function toggleConversation(window: BrowserWindow | null): void {
  const isOpen = conversationPhase() !== 'closed'
  const reason = isOpen ? null : (whyDeaf() ?? (isHandsFree() ? null : 'voice-mode-ptt'))
  if (reason) {
    refuse(window, reason)
    return
  }
  sendOverlayEvent('chief:notice', null)
  dispatchToConversation({ type: isOpen ? 'doorClose' : 'doorOpen' })
}

const isHandsFree = () => getVoiceConfig().voiceMode === 'conversational'

function whyDeaf(): Refusal | null {
  if (!getVoiceConfig().voiceEnabled) return 'voice-mode-off'
  if (hearsMeeting()) return 'meeting-recording'
  return hasPage && getMainWindow() ? null : 'no-page'
}

/** What the chief did when the user began to speak; null while the microphone is closed. */
let before: ReturnType<typeof chiefState> | null = null

function microphone(isOpen: boolean): void {
  if (isOpen === (before !== null)) return
  if (isOpen) {
    silenceKaelo()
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

const NO_WINDOW =
  'Nobody heard you: Kaelo listens through the main window, which isn’t ready. It comes to the front now. Sign in there if it asks, then hold again.'

/**
 * Says why nobody is listening. The cockpit shows that itself. For an orb the main window does, which may have to be
 * opened and signed in to first.
 */
function refuse(window: BrowserWindow | null, reason: Refusal): void {
  sendOverlayEvent('chief:notice', reason === 'no-page' ? NO_WINDOW : REFUSALS[reason])
  const hasWords = window && !isOrbWindow(window)
  if (hasWords && reason !== 'no-page') return
  refusal = reason
  openMainWindow()
  push(getMainWindow(), 'conversation:announce', { reason })
}
