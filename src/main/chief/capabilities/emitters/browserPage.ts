/*
 * Reads the page that the user has approved and returns its text in an envelope, along with its
 * address, title and browser. Without an approved page, `approvedPage` throws before anything is
 * read.
 */
import { ExplainedError } from '../../../frame/errors/index.ts'
import { readActivePage } from '../../../services/browser/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { asPageEnvelope } from '../envelope.ts'
import { approvedPage } from './approvedPage.ts'

export async function browserPage(params: CapabilityParams, context: DispatchContext) {
  const read = await readActivePage(approvedPage(params, context), context.signal)
  if (!read.ok) {
    console.log(`[Browser:page] FAILED — ${read.error}`)
    throw new ExplainedError(read.error)
  }
  const { browser, url, title } = read
  console.log(`[Browser:page] read ${url} from ${browser}`)
  return { browser, url, title, content: asPageEnvelope(read) }
}
