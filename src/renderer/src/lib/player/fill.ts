import { getControl, isDriven, type RegisteredControl } from '../../../shared/index.ts'
import { takesText } from '../keyboard.ts'

const WRITING_MS = 5000

let written: EventTarget | null = null
let writtenAt = 0
document.addEventListener(
  'input',
  ({ target }) => {
    if (isDriven()) return
    written = target
    writtenAt = performance.now()
    if (takesText(target)) byUser.set(idOf(target), target.value)
  },
  true,
)

/** What the user has written last in each field, by control id: a field is another element after each look elsewhere. */
const byUser = new Map<string, string>()

const idOf = (field: Element) => field.getAttribute('data-tvk-control') ?? ''

// What they have sent off themselves is no beginning any more, though a form may show it again.
document.addEventListener(
  'submit',
  ({ target }) => {
    if (target instanceof HTMLFormElement) for (const field of target.elements) byUser.delete(idOf(field))
  },
  true,
)

/** What the user has begun to write in a field and nothing has used yet, as far as the page can tell. */
export function begunIn({ id, getEl }: RegisteredControl): string {
  const field = getEl()
  return takesText(field) && field.value === byUser.get(id) ? field.value : ''
}

/** Whether a press would send off words that the user has begun to write. */
export function sendsBegun({ getEl }: RegisteredControl): boolean {
  const button = getEl()
  if (!(button instanceof HTMLButtonElement) || button.type !== 'submit' || !button.form) return false
  return [...button.form.elements].some(field => {
    const control = getControl(idOf(field))
    return control && begunIn(control) !== ''
  })
}

/** Puts back what the user had begun, once the flow that needed their field has left it empty. */
export async function giveBack(id: string, text: string, isDone: boolean): Promise<void> {
  const control = getControl(id)
  const field = control?.getEl()
  if (!control || !takesText(field) || (isDone && field.value !== '')) return
  await control.invoke(text)
  byUser.set(id, text)
}

/** Uses a control. If it is a field in which the user is writing, nothing is done, so that their words stay. */
export async function invokeUnlessWriting(control: RegisteredControl, input: unknown): Promise<void> {
  refuseWhileWriting(control)
  await control.invoke(input)
}

export function refuseWhileWriting({ getEl }: RegisteredControl): void {
  const field = getEl()
  const isWriting =
    takesText(field) &&
    field === written &&
    field === document.activeElement &&
    field.value !== '' &&
    performance.now() - writtenAt < WRITING_MS
  if (isWriting) throw new Error('The user is writing in that field. Try again when they have finished.')
}
