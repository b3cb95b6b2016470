import { macOnlyGuard } from '../../../frame/desktopAccess/index.ts'
import { forUser } from '../../../frame/errors/index.ts'
import { cut } from '../public/readable.ts'
import type { PagePeek, PageRead } from '../types.ts'
import { type Hints, resolveReadableBrowser } from './choose.ts'
import { type ApprovedPage, runJs } from './scripts.ts'

const MAX_PAGE_CHARS = 6000

/** Which page the user has open, without a look at what it says. */
export async function peekActivePageIdentity(hints?: Hints, signal?: AbortSignal): Promise<PagePeek> {
  const refusal = macOnlyGuard('Reading the page in your browser')
  if (refusal) return { ok: false, error: refusal }
  try {
    const browser = await resolveReadableBrowser(hints, signal)
    if (!browser) return { ok: false, error: 'no browser is running that I can read.' }
    const { name } = browser
    const page = await runJs({ browser: name }, '() => true', '', signal)
    return page.ok ? { ok: true, browser: name, url: page.url, title: page.title.trim() } : page
  } catch (error) {
    return { ok: false, error: forUser(error, 'Looking for the browser') }
  }
}

/** How much text is taken from the page. Later, blank lines are removed and the rest is cut further. */
const TEXT = '() => (document.body?.innerText ?? "").slice(0, 200000)'

/** The text of the page that the user has approved, as they see it there. */
export async function readActivePage(approved: ApprovedPage, signal?: AbortSignal): Promise<PageRead> {
  const page = await runJs<string>(approved, TEXT, 'Nothing was read.', signal)
  if (!page.ok) return page
  const text = page.result.replace(/\n{3,}/g, '\n\n').trim()
  if (!text) return { ok: false, error: 'the page has no readable text (it may still be loading).' }
  const { url, title } = page
  return { ok: true, browser: approved.browser, url, title: title.trim(), text: cut(text, MAX_PAGE_CHARS) }
}
