import { getControl, isDriven, type RegisteredControl } from '../../../shared/index.ts'
import { begunIn, holdsBegun, noteText } from '../begun.ts'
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
  },
  true,
)

/** Whether pressing a button would send a text that the user has only begun. */
export function sendsBegun({ getEl }: RegisteredControl): boolean {
  const button = getEl()
  if (!(button instanceof HTMLButtonElement) || button.type !== 'submit' || !button.form) return false
  return holdsBegun(button.form)
}

/** Puts the user's unfinished text back into a field that a flow has needed, unless they have begun another there. */
export async function giveBack(id: string, text: string, isDone: boolean): Promise<void> {
  const control = getControl(id)
  const field = control?.getEl()
  if (!control || !takesText(field) || begunIn(field) || (isDone && field.value !== '')) return
  await control.invoke(text)
  noteText(id, text)
}

/** Uses a control. If it is a field in which the user is writing, nothing is done, so that their words stay. */
export async function invokeUnlessWriting(control: RegisteredControl, input: unknown): Promise<void> {
  refuseWhileWriting(control)
  await control.invoke(input)
  // Whatever stands there now isn't the user's, even if they once wrote the same.
  noteText(control.id)
}

/** Ends the searches that the chief has made before, which would narrow what it reads next. Those of the user stay. */
export async function endSearches(filled: ReadonlyMap<string, string>): Promise<void> {
  for (const field of document.querySelectorAll('input[role="searchbox"]')) {
    const control = getControl(field.getAttribute('data-tvk-control') ?? '')
    if (control && !filled.has(control.id) && !begunIn(field)) await control.invoke('')
  }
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
