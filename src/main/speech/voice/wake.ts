import { ExplainedError } from '../../frame/errors/index.ts'
import { broadcastToRenderer, handle, handleOk, onReport, push } from '../../frame/messages/index.ts'
import { getVoiceConfig } from '../../frame/settings/index.ts'
import { getMainWindow } from '../../frame/window/index.ts'
import { conversationPhase, dispatch, hearsMeeting, whenPhaseChanges } from './conversation.ts'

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
    if (isArmed) dispatch({ type: 'doorOpen' })
  })
  whenPhaseChanges(sync)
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
