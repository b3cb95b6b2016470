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

/**
 * By control id: the text that the user has last written in each field. The field itself is another element after each
 * look at another view.
 */
const byUser = new Map<string, string>()

const idOf = (field: Element) => field.getAttribute('data-tvk-control') ?? ''

// After the user has sent a form its texts are finished, even if it shows them again.
document.addEventListener(
  'submit',
  ({ target }) => {
    if (target instanceof HTMLFormElement) for (const field of target.elements) byUser.delete(idOf(field))
  },
  true,
)

/** The text that the user has begun in a field and that wasn't used yet, as far as the page can tell. */
export function begunIn({ id, getEl }: RegisteredControl): string {
  const field = getEl()
  return takesText(field) && field.value === byUser.get(id) ? field.value : ''
}

/** Whether pressing a button would send a text that the user has only begun. */
export function sendsBegun({ getEl }: RegisteredControl): boolean {
  const button = getEl()
  if (!(button instanceof HTMLButtonElement) || button.type !== 'submit' || !button.form) return false
  return [...button.form.elements].some(field => {
    const control = getControl(idOf(field))
    return control && begunIn(control) !== ''
  })
}

/** Puts the user's unfinished text back into a field that a flow has needed, if that has left it empty. */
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
  // Whatever stands there now isn't the user's, even if they once wrote the same.
  byUser.delete(control.id)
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
