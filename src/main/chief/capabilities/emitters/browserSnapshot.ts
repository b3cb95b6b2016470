/*
 * Lists the elements of the approved page, so that a later interaction can name one by its number
 * and label.
 */
import { ExplainedError } from '../../../frame/errors/index.ts'
import { formatElements, snapshotPage } from '../../../services/browser/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { asPageEnvelope } from '../envelope.ts'
import { approvedPage } from './approvedPage.ts'

export async function browserSnapshot(params: CapabilityParams, context: DispatchContext) {
  const page = await snapshotPage(approvedPage(params, context), context.signal)
  if (!page.ok) throw new ExplainedError(page.error)
  const { url, title, elements } = page
  console.log(`[Browser:snapshot] ${elements.length} element(s) on ${url}`)
  // The list takes the place of any `text` on the page object, because it is set after the spread.
  const content = asPageEnvelope({ ...page, text: formatElements(page) })
  return { url, title, count: elements.length, content }
}
