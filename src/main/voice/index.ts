import type { ChiefState, ChiefStateChange } from '../../contract/index.ts'
import { ExplainedError } from '../errors/index.ts'

export { registerVoiceHandlers } from './channels.ts'

/** Whether the chief can hear the user and speak to them. */
export const hasVoice = (): boolean => false

/** Switches wake-phrase listening off until the application is started again. */
export function disarmWakeForCapability(): { readonly armed: false } {
  throw new ExplainedError('Wake-phrase listening is not available yet, so there is nothing to switch off.')
}

/** There is no orb and no cockpit yet, so nobody is told what the chief is doing. */
export function broadcastChiefState(
  _state: ChiefState,
  _extra?: Pick<ChiefStateChange, 'intensity' | 'context'>,
): void {}
export function setOverlayState(_state: ChiefState): void {}
export function sendOverlayEvent(_channel: 'chief:pulse', _data: { readonly rate: number }): void {}

/** Brings the orb to rest after a turn, unless a spoken conversation is open. */
export function settleOrbAfterTurn(): void {}
