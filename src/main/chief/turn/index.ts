/*
 * Takes one message from the user through a whole turn and keeps the orb and the overlay in step
 * with it. An error while the turn is being prepared goes on to the caller, since there is nothing
 * to report yet. Once the rounds have begun, an error or a stop becomes a text result, which still
 * lists the actions carried out so far, because the rounds append to the same `actions` array.
 */
import { randomUUID } from 'node:crypto'
import type { ChiefMessage } from '../../../contract/index.ts'
import { tell } from '../../conversations/index.ts'
import { forUser } from '../../errors/index.ts'
import { DEFAULT_WS_ID } from '../../storage/index.ts'
import { broadcastChiefState, setOverlayState, settleOrbAfterTurn } from '../../voice/index.ts'
import { sanitizeForDisplay } from '../screening/index.ts'
import { prepareTurn } from './prepare.ts'
import type { ChiefTurnResult } from './result.ts'
import { runRounds, type Turn } from './rounds.ts'
import { startSpeech } from './speech.ts'

export { recordOfApproved, stored } from './actionRecord.ts'
export { HISTORY } from './prepare.ts'
export type { ChiefTurnResult } from './result.ts'

/**
 * One turn of the conversation: the chief's answer to a message, with all that it does on the way. A turn that fails or
 * is stopped has an answer, too. Nothing of it is stored here.
 */
export async function chiefChatFull(
  chiefAgentId: string,
  sessionId: string,
  userMessage: string,
  history: readonly ChiefMessage[],
  turnId: string = randomUUID(),
  signal?: AbortSignal,
): Promise<ChiefTurnResult> {
  broadcastChiefState('thinking', { intensity: 0.6, context: 'conversation' })
  setOverlayState('thinking')
  let turn: Turn
  try {
    const prepared = prepareTurn(chiefAgentId, userMessage, history)
    // `heard` is one object in the turn and in its context, so what the rounds add to
    // `fromOutside` reaches later dispatches too.
    turn = {
      ...prepared,
      context: {
        workspaceId: DEFAULT_WS_ID,
        chiefAgentId,
        sessionId,
        approved: false,
        triggeringMessage: userMessage,
        heard: prepared.heard,
      },
      actions: [],
      speech: startSpeech(sessionId, turnId),
      signal,
    }
  } catch (error) {
    // Without this the overlay would go on showing "thinking" after the throw.
    rest()
    throw error
  }
  try {
    const result = await runRounds(turn)
    settleOrbAfterTurn()
    return result
  } catch (error) {
    rest()
    const { actions } = turn
    // The signal decides, not the error: whatever is thrown after a stop counts as the stop.
    if (signal?.aborted) return { type: 'text', content: sanitizeForDisplay(stopped(turn)), actions }
    return { type: 'text', ...failed(error), actions }
  }
}

const stopped = ({ speech }: Turn) =>
  [...speech.narrations, speech.draft(), 'I stopped here, as you asked.'].join('\n\n')

const failed = (error: unknown) =>
  tell({ type: 'failure', sentence: `Something went wrong on my end: ${forUser(error, 'chief:chat')}` })

function rest(): void {
  broadcastChiefState('idle')
  setOverlayState('idle')
}
