import { sleep } from '../sleep.ts'

/** In milliseconds. The eye should be able to follow. */
export const PACING = {
  /** Between the moment when a control is shown and its use. */
  indicateMs: 150,
  /** Between the use of a control and the look at its state. */
  afterInvokeMs: 200,
  /** After each step, so that a panel can open. */
  surfaceSettleMs: 250,
  /** How long to wait for a control. Cards have theirs only once their data is there. */
  controlWaitTimeoutMs: 10_000,
  controlPollMs: 80,
  /** After a press that starts something: if it wasn't refused within this time, it counts as accepted. */
  takenMs: 3000,
} as const

let reduced = false

export const hasReducedMotion = () => reduced

/**
 * Switches to playing without motion. Flows then run as fast as the page allows, and controls aren't shown before they
 * are used.
 */
export function setReducedMotion(flag: boolean): void {
  reduced = flag
}

export const pause = (ms: number) => sleep(reduced ? 0 : ms)
