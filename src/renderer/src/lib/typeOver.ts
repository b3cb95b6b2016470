import { takesText } from './keyboard.ts'

let isComposing = false
for (const type of ['compositionstart', 'compositionend'])
  document.addEventListener(type, () => (isComposing = type === 'compositionstart'), true)

/**
 * Replaces the text of a field as if the user had typed it, so that they can undo it. The focus then goes back to where
 * it was. Answers false if this can't be done now, and the caller has to replace the text.
 */
export function typeOver(field: HTMLElement | null, text: string): boolean {
  const focused = document.activeElement
  // Moving the focus would end a half-composed letter, or close an open list.
  if (!takesText(field) || isComposing || focused?.getAttribute('aria-expanded') === 'true') return false
  field.focus({ preventScroll: true })
  // The focus can't be moved while the chief plays an action, since the keyboard is then left to the user.
  if (document.activeElement !== field) return false
  field.select()
  const isTyped = document.execCommand?.('insertText', false, text) ?? false
  const isElsewhere = focused && focused !== document.body && !field.parentElement?.contains(focused)
  if (isElsewhere && focused instanceof HTMLElement) focused.focus({ preventScroll: true })
  return isTyped
}
