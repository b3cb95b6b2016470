import { takesText } from './keyboard.ts'

let isComposing = false
for (const type of ['compositionstart', 'compositionend'])
  document.addEventListener(type, () => (isComposing = type === 'compositionstart'), true)

/**
 * Replaces a field's text as if typed, so that the user can take it back, and leaves the focus to whoever is busy
 * elsewhere. Answers false where only the caller can replace it.
 */
export function typeOver(field: HTMLElement | null, text: string): boolean {
  const focused = document.activeElement
  // A letter that is only half there, or an open list, would end with the focus.
  if (!takesText(field) || isComposing || focused?.getAttribute('aria-expanded') === 'true') return false
  field.focus({ preventScroll: true })
  // While the chief plays an action, the keyboard stays with the user.
  if (document.activeElement !== field) return false
  field.select()
  const isTyped = document.execCommand?.('insertText', false, text) ?? false
  const isElsewhere = focused && focused !== document.body && !field.parentElement?.contains(focused)
  if (isElsewhere && focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  return isTyped
}
