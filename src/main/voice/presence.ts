import type { ChiefState, ChiefStateChange } from '../../contract/index.ts'

/** There is no orb and no cockpit yet, so nobody is told what the chief is doing. */
export function broadcastChiefState(
  _state: ChiefState,
  _extra?: Pick<ChiefStateChange, 'intensity' | 'context'>,
): void {}
export function setOverlayState(_state: ChiefState): void {}
export function sendOverlayEvent(_channel: 'chief:pulse', _data: { readonly rate: number }): void {}
