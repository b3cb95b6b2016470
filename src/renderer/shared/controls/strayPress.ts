import type { MouseEvent } from 'react'

/** Who presses a button several times on purpose takes longer between two clicks. */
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

/** Whether a double click began on a control, which has gone with its first half. */
export const beganOnControl = ({ timeStamp: at }: Pick<Event, 'timeStamp'>): boolean =>
  at - last.at < LONGEST_DOUBLE_CLICK_MS

/** So long it takes to see what has come under the pointer. */
const NOTICED_MS = 1000

/** After a turn of its wheel, the page goes on moving for so long. */
const ROLLING_MS = 500

const pointer = { x: -1, y: -1, hasMoved: true, wheelAt: -ROLLING_MS }
/** The button below it, and when it came there by itself. */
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

/** Whether a click was aimed at something else: its button has just come under the pointer, or that rests since. */
export const hasSlippedUnder = ({ detail, timeStamp }: MouseEvent): boolean =>
  detail > 0 && below.cameAt !== undefined && (!pointer.hasMoved || timeStamp - below.cameAt < NOTICED_MS)

/** Enter that is held down goes on pressing, and what has the focus by then was never read. */
document.addEventListener(
  'keydown',
  event => {
    if (event.key !== 'Enter' || !event.repeat || event.target instanceof HTMLTextAreaElement) return
    event.preventDefault()
    event.stopPropagation()
  },
  true,
)

/** With an input method, Enter takes the word that it offers, and Escape drops it. No part of the page has to know. */
document.addEventListener('keydown', event => event.isComposing && event.stopPropagation(), true)
