import { getControl } from '../../../shared/index.ts'

/**
 * For a part of the page that goes: the control with this id takes the focus over. With `from`, only when the focus is
 * in there or lost, and not when the user is elsewhere while the chief works; with null only when it is lost.
 */
export function passFocus(id: string, from?: Element | null): void {
  const focused = document.activeElement
  if (from !== undefined && focused && focused !== document.body && !from?.contains(focused)) return
  const heir = getControl(id)?.getEl()
  if (heir instanceof HTMLElement) heir.focus({ preventScroll: true })
}
