import { getControl } from '../../../shared/index.ts'
import { invokeUnlessWriting } from './fill.ts'
import { PACING, pause } from './pacing.ts'

const ATTEMPTS = 3

/**
 * Makes sure that fields still have the texts that were filled in, and lists what was chosen, by control id. Somebody else
 * may have typed into them since, or they were drawn anew. Once `isOver`, they are left as they are: they may belong to
 * something else by then, or be sent.
 */
export async function keepFilled(texts: ReadonlyMap<string, string>, isOver: () => boolean): Promise<void> {
  for (let attempt = 0; ; attempt++) {
    const changed = [...texts].filter(([id, text]) => !holds(id, text))
    if (changed.length === 0 || isOver()) return
    if (attempt === ATTEMPTS) {
      const ids = changed.map(([id]) => `'${id}'`).join(', ')
      throw new Error(`${ids} did not keep the text that was filled in, so it was not used. Try again.`)
    }
    for (const [id, text] of changed) {
      const field = getControl(id)
      if (field && !isOver()) await invokeUnlessWriting(field, text)
    }
    await pause(PACING.afterInvokeMs)
  }
}

/** Whether a field still has a text that was filled in, or a list what was chosen. */
export function holds(id: string, text: string): boolean {
  const control = getControl(id)
  if (control?.kind === 'select') return Object.values(Object(control.readState())).includes(text)
  const field = control?.getEl()
  // The field is gone, with the form that it belonged to.
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return true
  // The text is compared as this kind of field stores it, since each treats line ends in its own way.
  const like = field.cloneNode() as typeof field
  like.value = text
  return field.value === like.value && (text === '' || field.value !== '')
}
