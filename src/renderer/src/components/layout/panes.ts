import { type RefObject, useEffect } from 'react'

/** F6 leads to the next part of the layout, and with Shift to the one before. */
export function usePaneKeys(layout: RefObject<HTMLElement | null>): void {
  useEffect(() => {
    const go = (event: KeyboardEvent) => {
      const { key, shiftKey, defaultPrevented } = event
      if (key !== 'F6' || defaultPrevented || !layout.current) return
      event.preventDefault()
      // What lies over the page keeps the focus.
      if (document.querySelector('[aria-modal=true]')) return
      const panes = [...layout.current.children].filter(pane => pane instanceof HTMLElement)
      const now = panes.findIndex(pane => pane.contains(document.activeElement))
      const next = shiftKey ? Math.max(now, 0) - 1 : now + 1
      const pane = panes.at(next % panes.length)
      if (pane) enterPane(pane)
    }
    document.addEventListener('keydown', go)
    return () => document.removeEventListener('keydown', go)
  }, [layout])
}

/** The focus is where one begins there, or on the pane itself, so that Tab leads to its first control. */
export function enterPane(pane: HTMLElement): void {
  pane.querySelector<HTMLElement>('[data-first-focus]')?.focus()
  if (pane.contains(document.activeElement)) return
  // For now only: a press beside its controls would take the focus from where the user writes.
  pane.tabIndex = -1
  pane.addEventListener('blur', () => pane.removeAttribute('tabindex'), { once: true })
  pane.focus({ preventScroll: true })
}
