import { HttpError, type Outgoing, sendRequest } from '../../frame/http/index.ts'
import type { WebSearchOutcome } from './webSearch.ts'

/** A search ends when nothing has arrived for so long. */
const SEARCH_TIMEOUT_MS = 10_000

/**
 * Sends one request and gives what `parse` makes of the answer. Failures are outcomes, too. No redirect is followed,
 * since the key would go along to the other host.
 */
export async function httpsJson(
  url: string,
  outgoing: Outgoing,
  parse: (body: string, status: number) => WebSearchOutcome,
): Promise<WebSearchOutcome> {
  const stalled = new AbortController()
  const timer = setTimeout(() => stalled.abort(), SEARCH_TIMEOUT_MS)
  let status: number
  const chunks: Uint8Array[] = []
  try {
    const answer = await sendRequest(url, { ...outgoing, redirect: 'manual', signal: stalled.signal })
    status = answer.status
    for await (const chunk of answer.body ?? []) {
      timer.refresh()
      chunks.push(chunk)
    }
  } catch (error) {
    return { success: false, error: stalled.signal.aborted ? TIMED_OUT : sentence(error) }
  } finally {
    clearTimeout(timer)
  }
  try {
    return parse(Buffer.concat(chunks).toString('utf8'), status)
  } catch {
    return { success: false, error: 'search provider returned unparseable JSON' }
  }
}

const TIMED_OUT = `search timed out after ${SEARCH_TIMEOUT_MS}ms`

const sentence = (error: unknown) =>
  error instanceof HttpError ? error.message : 'The search provider broke off its answer. Try again.'
