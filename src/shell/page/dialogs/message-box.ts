import type { MessageAnswer, MessageQuestion } from '../../dialogs/questions.ts'
import { button, element, icon } from './elements.ts'

export function messageBox(question: MessageQuestion, answer: (value: MessageAnswer) => void): HTMLElement {
  const { type, message, detail, buttons, defaultId, cancelId, checkboxLabel, checkboxChecked } = question
  const checkbox = element('input', { type: 'checkbox', className: 'toggle', checked: checkboxChecked })
  const respond = (response: number) => answer({ response, checkboxChecked: checkbox.checked })
  const choices = buttons.map((label, index) =>
    button(label, () => respond(index), index === defaultId ? 'primary' : ''),
  )
  const first = choices[defaultId ?? 0]
  if (first) first.autofocus = true
  holdKeys(first)
  document.addEventListener('keydown', event => {
    if (event.key === 'Escape') respond(cancelId)
    if (event.key === 'Enter' && event.target === checkbox) first?.click()
  })
  return element(
    'main',
    { className: 'message-box', role: 'alertdialog' },
    element(
      'div',
      { className: 'message' },
      type !== 'none' && icon(type),
      element(
        'div',
        {},
        element('h1', { textContent: message, dir: 'auto' }),
        detail !== '' && element('p', { textContent: detail, dir: 'auto' }),
      ),
    ),
    checkboxLabel !== '' && element('label', {}, checkbox, checkboxLabel),
    element('footer', {}, ...choices),
  )
}

/**
 * Keeps the keys from a box that may have opened by itself, until there was half a second without any and two without a
 * letter or digit: whoever was writing elsewhere goes on here, unseeing. The focus goes back to `first` then.
 */
export function holdKeys(first: HTMLElement | undefined): void {
  let keysFrom = Number.POSITIVE_INFINITY
  requestAnimationFrame(() => {
    keysFrom = performance.now() + 2000
  })
  const hold = (event: KeyboardEvent) => {
    const isWriting = /^\S$/u.test(event.key)
    const now = performance.now()
    if (!isWriting && now >= keysFrom) return
    // Who goes on with Tab would end one button short of the one that they mean.
    keysFrom = Math.max(keysFrom, now + (isWriting ? 2000 : event.key === 'Tab' ? 1000 : 500))
    if (!isWriting) event.preventDefault()
    event.stopPropagation()
    first?.focus()
  }
  document.addEventListener('keydown', hold, true)
}
