import { button, element } from './elements.ts'

/**
 * Asks something inside a dialog. If `offered` is given it asks for a name, and else for a confirmation. Null means no.
 */
export function askBriefly(text: string, action: string, offered?: string): Promise<string | null> {
  const isName = offered !== undefined
  const field = element('input', { className: 'field', ariaLabel: text, spellcheck: false })
  const accept = button(action, () => box.close('yes'), isName ? 'primary' : 'destructive')
  const box: HTMLDialogElement = element(
    'dialog',
    {},
    element(
      'form',
      { method: 'dialog' },
      element('p', { textContent: text, dir: 'auto' }),
      isName && field,
      element(
        'footer',
        {},
        button('Cancel', () => box.close()),
        accept,
      ),
    ),
  )
  if (isName) {
    field.value = offered
    accept.type = 'submit'
  }
  document.body.append(box)
  box.showModal()
  field.select()
  return new Promise(resolve => {
    box.onclose = () => {
      box.remove()
      resolve(box.returnValue === 'yes' ? field.value.trim() : null)
    }
  })
}
