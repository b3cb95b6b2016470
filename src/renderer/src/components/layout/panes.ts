import { type RefObject, useEffect } from 'react'

/** F6 moves the focus to the next part of the layout, and Shift with F6 to the one before. */
export function usePaneKeys(layout: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const panesNow = () => [...(layout.current?.children ?? [])].filter(pane => pane instanceof HTMLElement)
    /**
     * The element that last had the focus. If it is a button that is gone by now, the user is still in the same part.
     */
    let last: HTMLElement | undefined
    const remember = ({ target }: FocusEvent) => {
      last = panesNow().find(pane => pane.contains(target as Node)) ?? last
    }
    const go = (event: KeyboardEvent) => {
      const { key, shiftKey, defaultPrevented } = event
      if (key !== 'F6' || defaultPrevented) return
      event.preventDefault()
      // A dialog keeps the focus.
      if (document.querySelector('[aria-modal=true]')) return
      const panes = panesNow()
      const { activeElement: focused, body } = document
      const now = panes.findIndex(pane => (focused === body ? pane === last : pane.contains(focused)))
      const next = shiftKey ? Math.max(now, 0) - 1 : now + 1
      const pane = panes.at(next % panes.length)
      if (pane) enterPane(pane)
    }
    document.addEventListener('focusin', remember)
    document.addEventListener('keydown', go)
    return () => {
      document.removeEventListener('focusin', remember)
      document.removeEventListener('keydown', go)
    }
  }, [layout])
}

/**
 * Moves the focus into a part of the layout: to the control with which one begins there, or to the part itself, so that
 * Tab leads to its first control.
 */
export function enterPane(pane: HTMLElement): void {
  pane.querySelector<HTMLElement>('[data-first-focus]')?.focus()
  if (pane.contains(document.activeElement)) return
  // It can only have the focus for now. Otherwise, a press beside its controls would take the focus from the field in
  // which the user writes.
  pane.tabIndex = -1
  pane.addEventListener('blur', () => pane.removeAttribute('tabindex'), { once: true })
  pane.focus({ preventScroll: true })
}
