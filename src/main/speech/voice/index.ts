import { broadcastChiefState, setOverlayState } from '../../frame/orb/index.ts'
import { getVoiceConfig } from '../../frame/settings/index.ts'
import { conversationPhase } from './conversation.ts'
import { isSpeaking } from './replies.ts'
import { setWakeArmed } from './wake.ts'

export { broadcastChiefState, sendOverlayEvent, setOverlayState } from '../../frame/orb/index.ts'
export { shownSession } from './activeSession.ts'
export { registerVoiceHandlers } from './channels.ts'
export { hearMeeting } from './conversation.ts'
export { withoutEcho } from './echo.ts'
export {
  canSpeak,
  ECHO_LEARNED_MS,
  ECHO_NOTICED_MS,
  followSound,
  isSpeaking,
  silenceKaelo,
  speakWhole,
  wasAudible,
} from './replies.ts'
export { registerTalkShortcut, talkKeys } from './talkShortcut.ts'

/** Whether the chief can speak to the user. */
export const hasVoice = (): boolean => getVoiceConfig().voiceEnabled

/** Switches wake-phrase listening off until the application is started again. */
export function disarmWakeForCapability(): { readonly armed: false } {
  setWakeArmed(false)
  return { armed: false }
}

/** Brings the orb to rest after a turn, unless its answer is still being spoken, or a conversation is open. */
export function settleOrbAfterTurn(): void {
  if (isSpeaking() || conversationPhase() !== 'closed') return
  setOverlayState('listening')
  broadcastChiefState('idle', { intensity: 0.4, context: 'turn-settle' })
}
