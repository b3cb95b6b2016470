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
