import { sleep } from '../sleep.ts'

/** Milliseconds. Slow enough to follow by eye. */
export const PACING = {
  /** Between showing a control and acting on it. */
  indicateMs: 150,
  /** Between acting and reading the control's state. */
  afterInvokeMs: 200,
  /** After each step, so that a panel can land. */
  surfaceSettleMs: 250,
  /** Cards register their controls only once their data is there. */
  controlWaitTimeoutMs: 10_000,
  controlPollMs: 80,
  /** What has started something, and hasn't refused it by then, has taken it. */
  takenMs: 3000,
} as const

let reduced = false

export const hasReducedMotion = () => reduced

/** Without motion a flow runs as fast as the page allows, and no control is shown before it is used. */
export function setReducedMotion(flag: boolean): void {
  reduced = flag
}

export const pause = (ms: number) => sleep(reduced ? 0 : ms)
