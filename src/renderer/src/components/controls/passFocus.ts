import { getControl } from '../../../shared/index.ts'

/**
 * Moves the focus to the control with this id, when the part of the page that has it goes. With `from`, only if the
 * focus is in that element or lost, and not if the user is elsewhere while the chief works; with null, only if it is
 * lost.
 */
export function passFocus(id: string, from?: Element | null): void {
  const focused = document.activeElement
  if (from !== undefined && focused && focused !== document.body && !from?.contains(focused)) return
  const heir = getControl(id)?.getEl()
  if (heir instanceof HTMLElement) heir.focus({ preventScroll: true })
}
