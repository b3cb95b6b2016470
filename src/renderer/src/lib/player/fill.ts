import { isDriven, type RegisteredControl } from '../../../shared/index.ts'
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

/** Uses a control, unless it is a field in which the user is writing: their words stay as they are. */
export async function invokeUnlessWriting(control: RegisteredControl, input: unknown): Promise<void> {
  const field = control.getEl()
  const isWriting =
    takesText(field) &&
    field === written &&
    field === document.activeElement &&
    field.value !== '' &&
    performance.now() - writtenAt < WRITING_MS
  if (isWriting) throw new Error('The user is writing in that field. Try again when they have finished.')
  await control.invoke(input)
}
