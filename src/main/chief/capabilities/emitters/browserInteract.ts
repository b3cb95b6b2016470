/*
 * Carries out an approved click or input on a page. The page and the element come from the marks
 * that `approving` left in the params; only the action, its text and the label come from the call.
 * What then stands in the field decides how much is told.
 */
import { ExplainedError } from '../../../frame/errors/index.ts'
import { interactWithElement } from '../../../services/browser/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { asPageEnvelope } from '../envelope.ts'
import { approvedElement, approvedPage, wantedElement } from './approvedPage.ts'
import { MaybeDoneError } from './emitter.ts'

export async function browserInteract(params: CapabilityParams, context: DispatchContext) {
  const wanted = wantedElement(params)
  const page = approvedPage(params, context)
  const result = await interactWithElement(page, approvedElement(params), wanted, context.signal)
  const outcome = result.ok ? result.performed : `REFUSED: ${result.error}`
  console.log(`[Browser:interact] ${wanted.action} #${wanted.ref} → ${outcome}`)
  if (result.ok) {
    const { performed, holds } = result
    // Undefined means there is nothing to add. An empty text is different: the field is empty
    // after typing, and the model is warned not to type again blindly.
    if (holds === undefined) return { performed }
    const now = holds
      ? `The page has made something else of the text. There now stands: ${holds}`
      : 'Nothing stands there any more: the page has either taken the text, as a list does that makes an entry of it, or refused it. Look at the page before you type it again.'
    const text = `${performed}. ${now}`
    return { performed, content: asPageEnvelope({ ...page, title: '', text }) }
  }
  // The two errors keep apart a step that may have happened from one that did not, since repeating
  // the first could do it twice.
  throw result.mayBeDone ? new MaybeDoneError(result.error) : new ExplainedError(result.error)
}
