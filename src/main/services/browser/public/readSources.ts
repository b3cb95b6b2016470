import type { SourceRead } from '../types.ts'
import { BOT_CHALLENGE, fetchOneRaw, MAX_EXTRACT_CHARS, NO_TEXT, type RawRead } from './fetchPage.ts'
import { linksIn } from './links.ts'
import { cut, isJsShell } from './readable.ts'
import type { RenderPage } from './renderPage.ts'

const MAX_SOURCES = 10
/** The most text that all pages of a request give together. */
const MAX_TOGETHER = MAX_SOURCES * MAX_EXTRACT_CHARS
const MAX_CONCURRENCY = 6

export interface ReadOptions {
  readonly signal?: AbortSignal
  readonly render?: RenderPage
}

/** Reads public pages side by side, and then renders those whose text is built by scripts. Answers in their order. */
export async function readSources(
  urls: readonly string[],
  { signal, render = renderWhenNeeded }: ReadOptions = {},
): Promise<readonly SourceRead[]> {
  const wanted = urls.slice(0, MAX_SOURCES)
  const fetched: RawRead[] = []
  let next = 0
  const work = async () => {
    for (let at = next++; at < wanted.length; at = next++) {
      fetched[at] = await fetchOneRaw(wanted[at] ?? '', MAX_TOGETHER, signal)
    }
  }
  await Promise.all(Array.from({ length: MAX_CONCURRENCY }, work))

  const reads: SourceRead[] = []
  for (const page of fetched) {
    reads.push(
      needsScripts(page) ? await rendered(page.read, render, signal) : withLinks(page.read, page.rawHtml),
    )
  }
  const tooMany = urls.slice(MAX_SOURCES).map(url => ({
    ok: false as const,
    url,
    error: `not read — at most ${MAX_SOURCES} sources per request`,
  }))
  return [...shared(reads), ...tooMany]
}

/** Shares the room for text among the pages. What short ones leave goes to the long ones. */
function shared(reads: readonly SourceRead[]): SourceRead[] {
  const lengths = reads.flatMap(read => (read.ok ? read.text.length : [])).sort((a, b) => a - b)
  let left = MAX_TOGETHER
  let share = MAX_TOGETHER
  for (const [at, length] of lengths.entries()) {
    share = Math.floor(left / (lengths.length - at))
    if (length > share) break
    left -= length
  }
  return reads.map(read =>
    read.ok && read.text.length > share ? { ...read, text: cut(read.text, share) } : read,
  )
}

function withLinks(read: SourceRead, html = ''): SourceRead {
  if (!read.ok) return read
  const links = linksIn(html, read.finalUrl ?? read.url)
  return links.length > 0 ? { ...read, links } : read
}

/** Loads the code for rendering only when a page needs it. Few do, and it takes a whole window. */
const renderWhenNeeded: RenderPage = async (url, options) =>
  (await import('./renderPage.ts')).renderPage(url, options)

function needsScripts({ read, rawHtml, ownText = '' }: RawRead): boolean {
  if (rawHtml === undefined || (!read.ok && read.error !== NO_TEXT)) return false
  return isJsShell(rawHtml, ownText)
}

async function rendered(
  read: SourceRead,
  render: RenderPage,
  signal: AbortSignal | undefined,
): Promise<SourceRead> {
  const { url, finalUrl } = read
  const page = await render(finalUrl ?? url, { signal })
  if (!page.ok) {
    const isChallenge = page.code === 'BOT_CHALLENGE'
    const error = isChallenge ? BOT_CHALLENGE : `page requires JavaScript; rendering failed: ${page.error}`
    return { ok: false, url, finalUrl, error }
  }
  const shown = {
    ok: true,
    url,
    finalUrl: page.finalUrl ?? finalUrl,
    title: page.title ?? read.title,
    text: cut(page.text, MAX_TOGETHER),
    rendered: true,
  } as const
  return withLinks(shown, page.html)
}
