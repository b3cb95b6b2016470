import { getControl } from '../../../shared/index.ts'
import { invokeUnlessWriting } from './fill.ts'
import { PACING, pause } from './pacing.ts'

const ATTEMPTS = 3

/** Sees to it that fields hold exactly what was filled in, by control id, whoever else has typed into them. */
export async function keepFilled(texts: ReadonlyMap<string, string>): Promise<void> {
  for (let attempt = 0; ; attempt++) {
    const changed = [...texts].filter(([id, text]) => !holds(id, text))
    if (changed.length === 0) return
    if (attempt === ATTEMPTS) {
      const ids = changed.map(([id]) => `'${id}'`).join(', ')
      throw new Error(`${ids} did not keep the text that was filled in, so it was not used. Try again.`)
    }
    for (const [id, text] of changed) {
      const field = getControl(id)
      if (field) await invokeUnlessWriting(field, text)
    }
    await pause(PACING.afterInvokeMs)
  }
}

function holds(id: string, text: string): boolean {
  const field = getControl(id)?.getEl()
  // It has gone with its form.
  if (!(field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement)) return true
  // Every kind of field has its own way with line ends.
  const like = field.cloneNode() as typeof field
  like.value = text
  return field.value === like.value && (text === '' || field.value !== '')
}
