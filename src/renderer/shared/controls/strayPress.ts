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

const pointer = { x: -1, y: -1, hasMoved: true, wheelAt: -ROLLING_MS }
/** The button under the pointer. `cameAt` is set if it has moved there by itself, below a pointer at rest. */
let below: { readonly button: Element | null; readonly cameAt?: number } = { button: null }

document.addEventListener(
  'pointerover',
  ({ target, clientX, clientY, timeStamp }) => {
    const button = target instanceof Element ? target.closest('button') : null
    if (button === below.button) return
    const isRolling = timeStamp - pointer.wheelAt < ROLLING_MS
    const isResting = clientX === pointer.x && clientY === pointer.y && !isRolling
    below = isResting ? { button, cameAt: timeStamp } : { button }
    if (isResting) pointer.hasMoved = false
  },
  true,
)
document.addEventListener(
  'pointermove',
  ({ clientX: x, clientY: y }) => {
    if (x !== pointer.x || y !== pointer.y) Object.assign(pointer, { x, y, hasMoved: true })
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

/** Whether a click was meant for something else: the button has only just come under the pointer. */
export const hasSlippedUnder = ({ detail, timeStamp }: MouseEvent): boolean =>
  detail > 0 &&
  below.cameAt !== undefined &&
  timeStamp - below.cameAt < (pointer.hasMoved ? NOTICED_MS : READ_MS)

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
