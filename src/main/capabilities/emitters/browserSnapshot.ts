/*
 * Lists the elements of the page in the browser found by frontBrowser, as formatted text with
 * their count. A failed snapshot throws, so an empty list means success.
 */
import { formatElements, snapshotPage } from '../../browser/index.ts'
import { ExplainedError } from '../../errors/index.ts'
import { frontBrowser } from './frontBrowser.ts'

export async function browserSnapshot() {
  const page = await snapshotPage(await frontBrowser())
  if (!page.ok) throw new ExplainedError(page.error || 'the page could not be inspected.')
  const { url, title, elements } = page
  console.log(`[Browser:snapshot] ${elements.length} element(s) on ${url}`)
  return { url, title, count: elements.length, content: formatElements(page) }
}
