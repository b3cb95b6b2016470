import { type RefObject, useEffect } from 'react'
import { useLatest } from '../../../shared/index.ts'
import { wouldLoseBegun } from '../../lib/begun.ts'
import { isKeyboardKept, takesText } from '../../lib/keyboard.ts'
import { fieldBeneath } from './beside.ts'

export interface Layer {
  readonly element: HTMLElement
  readonly holdsFocus: boolean
  close(): void
}

interface Options {
  onClose(): void
  /** Drawers and dialogs keep the focus inside; a menu lets it go. */
  holdsFocus?: boolean
  /** False while the layer is still seen but already closed. */
  open?: boolean
}

/** Open layers, the topmost last. */
const layers: Layer[] = []

/** The field that the user has pressed beside the topmost layer. They may mean to write there once that has closed. */
let beneath: HTMLElement | undefined

/**
 * Makes an element a layer over the page: it takes the focus when it opens (an element with `data-first-focus`,
 * or itself), Escape closes it while it is the topmost, and the focus goes back to where it came from, or to the
 * layer below when that is gone. One that the chief opens leaves the focus where it is.
 */
export function useLayer(
  ref: RefObject<HTMLElement | null>,
  { onClose, holdsFocus = true, open = true }: Options,
): void {
  const close = useLatest(onClose)

  useEffect(() => {
    const element = ref.current
    if (!open || !element) return
    const opener = document.activeElement
    const layer: Layer = { element, holdsFocus, close: () => close.current() }
    if (layers.push(layer) === 1) {
      document.addEventListener('keydown', handleKey)
      document.addEventListener('pointerdown', handlePress, true)
    }
    const first = element.querySelector<HTMLElement>('[data-first-focus]') ?? element
    first.focus({ preventScroll: true })

    return () => {
      layers.splice(layers.indexOf(layer), 1)
      const focused = document.activeElement
      const free = !focused || focused === document.body || element.contains(focused)
      const heir = beneath ?? (opener?.isConnected ? opener : layers.at(-1)?.element)
      beneath = undefined
      if (layers.length === 0) {
        document.removeEventListener('keydown', handleKey)
        document.removeEventListener('pointerdown', handlePress, true)
      }
      if (free && heir instanceof HTMLElement) heir.focus({ preventScroll: true })
    }
  }, [ref, holdsFocus, open, close])
}

/**
 * Closes what lies over a control that the chief is about to use, so that the user sees it, and can press it
 * themselves. A layer stays open if closing it would decide something for the user, if they have begun to write in it, or
 * if this control is its opener. Answers the name of the one that still covers the control, if any.
 */
export function uncover(control: Element): string | undefined {
  for (const { element, holdsFocus, close } of layers.toReversed()) {
    if (element.contains(control)) return
    const { opener, decision } = element.closest<HTMLElement>('[data-layer]')?.dataset ?? {}
    const { activeElement: focused } = document
    const isWrittenIn = takesText(focused) && element.contains(focused)
    if (decision || isWrittenIn || (holdsFocus && wouldLoseBegun(element))) {
      return (holdsFocus && element.getAttribute('aria-label')) || undefined
    }
    if (opener && opener === control.getAttribute('data-tvk-control')) return
    close()
  }
}

export const openMenus = (): readonly Layer[] =>
  layers.filter(({ element }) => element.dataset.layer === 'menu')

/** The drawers and dialogs that these controls have opened, except where closing would decide something for the user. */
export const openedBy = (controlIds: readonly string[]): readonly Layer[] =>
  layers.filter(({ element }) => {
    const { opener = '', decision } = element.closest<HTMLElement>('[data-opener]')?.dataset ?? {}
    return !decision && controlIds.includes(opener)
  })

function handlePress(event: PointerEvent): void {
  const top = layers.at(-1)
  beneath = top && fieldBeneath(top.element, event)
}

/** A control that uses Escape or Tab for itself, such as an open list, prevents the event's default. */
function handleKey(event: KeyboardEvent): void {
  const top = layers.at(-1)
  if (!top || event.defaultPrevented) return
  if (event.key === 'Escape') {
    event.preventDefault()
    beneath = undefined
    top.close()
  } else if (event.key === 'Tab' && top.holdsFocus) {
    keepInside(top.element, event)
  }
}

const FOCUSABLE =
  'a[href], button:enabled, input:enabled, select:enabled, textarea:enabled, [tabindex], [contenteditable="true"]'

function keepInside(element: HTMLElement, event: KeyboardEvent): void {
  const stops = [...element.querySelectorAll<HTMLElement>(FOCUSABLE)].filter(isStop)
  const focused = document.activeElement
  const atStart = focused === stops[0] || focused === element
  const outside = !element.contains(focused)
  // The chief has just opened it, and the user is still at work behind.
  if (outside && isKeyboardKept()) return
  const next = event.shiftKey
    ? (atStart || outside) && stops.at(-1)
    : (focused === stops.at(-1) || outside) && stops[0]
  if (stops.length === 0) event.preventDefault()
  if (!next) return
  event.preventDefault()
  next.focus()
}

const isStop = (element: HTMLElement) => element.tabIndex >= 0 && element.checkVisibility?.() !== false
