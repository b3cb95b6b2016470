import { ExplainedError } from '../../../frame/errors/index.ts'
import { clip } from '../../../frame/text/index.ts'
import {
  hostOf,
  markAutoOpened,
  openInDefaultBrowser,
  readSources,
  type SourceRead,
  wasRecentlyAutoOpened,
} from '../../../services/browser/index.ts'
import { linesWithinChoice, userNamedHost } from '../../../services/links/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { asUntrustedEnvelope } from '../envelope.ts'
import { addressesOf, forLog } from './emitter.ts'

const ALREADY_OPENED =
  "The user-named site(s) above were ALREADY opened in the user's browser — mention that in ONE short clause and then ANSWER THE USER'S ACTUAL REQUEST from the content you read; the content is what they asked for. This note applies to THIS turn only — in later turns, answer questions from what you learned and never lead with tab status. Never emit web.open for these sites."

export async function webRead(params: CapabilityParams, context: DispatchContext) {
  const urls = addressesOf(params, 'No URLs given to read.')
  const reads = await readSources(urls, { signal: context.signal })
  const failures = reads.flatMap(read => (read.ok ? [] : [{ url: read.url, error: read.error }]))
  const sourcesRead = reads.length - failures.length
  const reasons = failures.map(({ url, error }) => `${forLog(url)} (${error})`).join('; ')
  const rendered = reads.filter(read => read.ok && read.rendered).length
  console.log(
    `[Web:read] ${sourcesRead}/${reads.length} source(s) read` +
      (rendered ? ` (${rendered} rendered)` : '') +
      (reasons && ` — failures: ${reasons}`),
  )
  if (sourcesRead === 0) {
    const why = failures.map(({ url, error }) => `${siteOf(url)} (${error})`).join('; ')
    throw new ExplainedError(`Nothing could be read — ${why}`)
  }

  const result = { sourcesRequested: urls.length, sourcesRead, failures }
  const content = withLinks(reads)
  const openedForReference = await openNamedSites(reads, context)
  if (openedForReference.length === 0) return { ...result, content }
  // If a result has a text, the model only gets that, so this is added to it.
  const told = `openedForReference: ${openedForReference.map(siteOf).join(' ')}\n${ALREADY_OPENED}`
  return { ...result, openedForReference, note: ALREADY_OPENED, content: `${content}\n\n${told}` }
}

/**
 * The pages that were read, with links. Without links the chief would guess addresses, and each guess asks the user.
 * There are only as many as may be opened without asking, first one from each page, then the second ones.
 */
function withLinks(reads: readonly SourceRead[]): string {
  const linksOf = (read: SourceRead) => (read.ok ? (read.links ?? []) : [])
  const most = Math.max(...reads.map(read => linksOf(read).length))
  const inTurn = Array.from({ length: most }, (_, at) => reads.flatMap(read => linksOf(read)[at] ?? []))
  const lines = inTurn.flat().map(({ label, url }) => `${label}: ${url}`)
  // The sites count too, since they are named again below the envelope.
  const named = [asUntrustedEnvelope(reads), ...reads.map(({ finalUrl, url }) => siteOf(finalUrl ?? url))]
  return asUntrustedEnvelope(reads, linesWithinChoice(named.join('\n'), lines))
}

/** The site of a page. The whole address could contain any text, which would stand outside of the envelope. */
const siteOf = (url: string) => clip(hostOf(url) ?? forLog(url), 100)

/** Opens the sites that the user has named in their browser, each once, since they want to see them, too. */
async function openNamedSites(
  reads: readonly SourceRead[],
  { triggeringMessage, signal }: DispatchContext,
): Promise<readonly string[]> {
  const handled = new Set<string>()
  const opened: string[] = []
  for (const read of reads) {
    const address = read.finalUrl ?? read.url
    const host = hostOf(address)
    if (signal?.aborted) break
    if (!read.ok || !host || handled.has(host) || !userNamedHost(triggeringMessage, address)) continue
    handled.add(host)
    if (!wasRecentlyAutoOpened(address) && (await openForReference(address))) opened.push(address)
  }
  return opened
}

async function openForReference(address: string): Promise<boolean> {
  try {
    const { refused } = await openInDefaultBrowser([address])
    if (refused[0]) throw new ExplainedError(refused[0].reason)
  } catch (error) {
    console.warn(`[Web:open] auto-open failed for ${address}:`, error)
    return false
  }
  markAutoOpened(address)
  console.log(`[Web:open] auto — user-named site opened for reference: ${address}`)
  return true
}
