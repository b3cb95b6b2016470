import type { MouseEvent } from 'react'

/** Two clicks within this time are a double click. Whoever presses a button several times on purpose is slower. */
const DOUBLE_CLICK_MS = 300

let last = { id: '', at: 0 }

/**
 * Whether a click is the second half of a double click. That must neither do the same twice nor press what has come
 * under the pointer since: the list has moved up, or "Retry" has become "Abort".
 */
export function isStrayClick(id: string, { detail: clicksInPlace, timeStamp: at }: MouseEvent): boolean {
  if (clicksInPlace > 1 && (id !== last.id || at - last.at < DOUBLE_CLICK_MS)) return true
  last = { id, at }
  return false
}

const LONGEST_DOUBLE_CLICK_MS = 500

/** Whether the first half of a double click has pressed a control, which may be gone by now. */
export const beganOnControl = ({ timeStamp: at }: Pick<Event, 'timeStamp'>): boolean =>
  at - last.at < LONGEST_DOUBLE_CLICK_MS

/** How long a person needs to notice what has come under the pointer. */
const NOTICED_MS = 1000
/** Whoever clicks after this long, without having moved the pointer, has read what is there now. */
const READ_MS = 3000

/** The page goes on moving for so long after a turn of the wheel. */
const ROLLING_MS = 500

/** `hasMissed`: what the user had aimed at or read has gone from under the pointer, and they haven't pressed it. */
const pointer = { x: -1, y: -1, hasMoved: true, hasMissed: false, wheelAt: -ROLLING_MS }
/** The button under the pointer. `cameAt` is set if it has moved there by itself, below a pointer at rest. */
let below: { readonly button: Element | null; readonly cameAt?: number; isPressed?: true } = { button: null }

document.addEventListener(
  'pointerover',
  ({ target, clientX, clientY, timeStamp }) => {
    const button = target instanceof Element ? target.closest('button') : null
    if (button === below.button) return
    const isRolling = timeStamp - pointer.wheelAt < ROLLING_MS
    const isResting = clientX === pointer.x && clientY === pointer.y && !isRolling
    const wasMeant =
      below.button !== null && !below.isPressed && timeStamp - (below.cameAt ?? 0) >= NOTICED_MS
    pointer.hasMissed = isResting && (pointer.hasMissed || wasMeant)
    if (isResting) pointer.hasMoved = false
    below = isResting ? { button, cameAt: timeStamp } : { button }
  },
  true,
)
document.addEventListener(
  'pointermove',
  ({ clientX: x, clientY: y }) => {
    if (x !== pointer.x || y !== pointer.y) Object.assign(pointer, { x, y, hasMoved: true, hasMissed: false })
  },
  true,
)
document.addEventListener(
  'wheel',
  ({ timeStamp }) => {
    pointer.wheelAt = timeStamp
  },
  { capture: true, passive: true },
)

let slipped: Event | null = null
document.addEventListener(
  'click',
  event => {
    const { detail, timeStamp } = event
    if (detail === 0) return
    const { cameAt } = below
    const isEarly = cameAt !== undefined && timeStamp - cameAt < (pointer.hasMoved ? NOTICED_MS : READ_MS)
    if (cameAt === undefined || !(isEarly || pointer.hasMissed)) {
      below.isPressed = true
      return
    }
    slipped = event
    // Whoever clicks there once more after a while means what is there now.
    if (pointer.hasMissed) below = { ...below, cameAt: timeStamp }
    pointer.hasMissed = false
  },
  true,
)

/** Whether a click was meant for something else: the button has only just come under the pointer. */
export const hasSlippedUnder = ({ nativeEvent }: MouseEvent): boolean => nativeEvent === slipped

/** For `onClickCapture` of a part whose buttons can take the place of others like them. */
export function stopSlipped(event: MouseEvent): void {
  if (hasSlippedUnder(event)) event.stopPropagation()
}

/**
 * Ignores Enter while it is held down. It would go on pressing whatever has the focus by then, and nobody has read
 * that.
 */
document.addEventListener(
  'keydown',
  event => {
    if (event.key !== 'Enter' || !event.repeat || event.target instanceof HTMLTextAreaElement) return
    event.preventDefault()
    event.stopPropagation()
  },
  true,
)

/** While an input method offers words, Enter takes one and Escape drops it. These keys reach no part of the page. */
document.addEventListener('keydown', event => event.isComposing && event.stopPropagation(), true)
