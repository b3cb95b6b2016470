import { type IncomingMessage, request as requestPlain } from 'node:http'
import { request as requestSecure } from 'node:https'
import { ExplainedError, messageOf } from '../../../frame/errors/index.ts'
import { unlessAborted } from '../../../frame/work/index.ts'
import type { SourceRead } from '../types.ts'
import { MAX_RESPONSE_BYTES, readText } from './body.ts'
import { checkAddress, type Way } from './guard.ts'
import { allOf, extractReadable, plainText, type Readable } from './readable.ts'

export const MAX_EXTRACT_CHARS = 1500
const MAX_REDIRECTS = 20
/**
 * A media type. It is shown in an error, so its parts have limits: a longer one could be a sentence that a site has
 * made up.
 */
const MEDIA_TYPE = /^[a-z]{1,12}\/[a-z\d.+-]{1,24}(?![a-z\d.+-])/i
const READABLE = /text\/html|text\/plain|application\/xhtml/i

export const NO_TEXT = 'no readable text found on the page'
export const BOT_CHALLENGE = 'site actively challenges automated access (BOT_CHALLENGE)'

/** The name under which a page is requested, and how long the site may take in all. */
export interface Reader {
  readonly userAgent: string
  readonly timeoutMs: number
}

const READER: Reader = {
  userAgent: 'DuvevOV/1.0 (+content-channel; respects robots-directed blocks)',
  timeoutMs: 10_000,
}

const HEADERS = {
  accept: 'text/html,application/xhtml+xml,text/plain;q=0.9,*/*;q=0.1',
  'accept-language': 'en',
  'accept-encoding': 'gzip, br',
}

export interface RawRead {
  readonly read: SourceRead
  /** The page's source, if its scripts may add to the text. */
  readonly rawHtml?: string
  /** The text alone that stands where a page has its own. */
  readonly ownText?: string
}

/** Reads one page as anybody would get it, without cookies or logins. */
export async function fetchOneRaw(
  url: string,
  maxChars = MAX_EXTRACT_CHARS,
  stop?: AbortSignal,
  { userAgent, timeoutMs } = READER,
): Promise<RawRead> {
  const limit = AbortSignal.timeout(timeoutMs)
  const signal = stop ? AbortSignal.any([stop, limit]) : limit
  const visit: Visit = { url, userAgent, signal }
  try {
    // Looking a name up can't be aborted, so nobody waits for it any longer.
    return await unlessAborted(readPage(visit, maxChars), signal)
  } catch (error) {
    const reason = limit.aborted ? `timed out after ${timeoutMs}ms` : wordsOf(error)
    return { read: { ok: false, url, finalUrl: visit.finalUrl, error: reason } }
  }
}

interface Visit {
  readonly url: string
  readonly userAgent: string
  readonly signal: AbortSignal
  /** The address that has answered, or that was refused after another had. */
  finalUrl?: string
}

/**
 * What an error says. A host with several addresses fails with one error for each, and the error around them says
 * nothing.
 */
function wordsOf(error: unknown): string {
  const [first] = error instanceof AggregateError ? error.errors : [error]
  // The site itself has sent what follows the colon, such as the names in its certificate. That isn't told.
  return String(messageOf(first).split(': ', 1)[0])
}

async function readPage(visit: Visit, maxChars: number): Promise<RawRead> {
  const response = await follow(visit)
  const type = response.headers['content-type'] ?? ''
  const fault = faultOf(response, type)
  if (fault) {
    response.destroy()
    throw new ExplainedError(fault)
  }

  const rawHtml = await readText(response, visit.signal)
  const page: Readable = /text\/plain/i.test(type)
    ? { text: plainText(rawHtml) }
    : extractReadable(rawHtml, maxChars)
  const { title, text: ownText } = page
  const text = allOf(page, maxChars)
  const { url, finalUrl } = visit
  if (!text) return { read: { ok: false, url, finalUrl, title, error: NO_TEXT }, rawHtml }
  const redirected = finalUrl === url ? undefined : finalUrl
  return { read: { ok: true, url, finalUrl: redirected, title, text }, rawHtml, ownText }
}

/**
 * Why an answer isn't a page that can be read. Some sites turn robots away with a header of their own, or with a status
 * that exists nowhere else.
 */
function faultOf({ statusCode = 0, headers }: IncomingMessage, type: string): string | undefined {
  if (headers['cf-mitigated'] === 'challenge' || statusCode === 999) return BOT_CHALLENGE
  if (statusCode < 200 || statusCode > 299) return `HTTP ${statusCode}`
  if (!READABLE.test(type)) return `unsupported content-type '${MEDIA_TYPE.exec(type)?.[0] ?? 'unknown'}'`
  return Number(headers['content-length']) > MAX_RESPONSE_BYTES ? 'response too large' : undefined
}

/** Follows redirects. Each address is checked as closely as the first one. */
async function follow(visit: Visit): Promise<IncomingMessage> {
  let address = visit.url
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects++) {
    const check = await checkAddress(address)
    if ('refusal' in check) {
      if (redirects === 0) throw new ExplainedError(check.refusal)
      visit.finalUrl = address
      throw new ExplainedError(`redirect refused — ${check.refusal}`)
    }
    const response = await get(address, check.way, visit)
    visit.finalUrl = address
    const { location } = response.headers
    if (![301, 302, 303, 307, 308].includes(response.statusCode ?? 0) || !location) return response
    response.destroy()
    address = URL.parse(location, address)?.href ?? location
  }
  throw new ExplainedError('redirect count exceeded')
}

function get(address: string, way: Way, { userAgent, signal }: Visit): Promise<IncomingMessage> {
  const headers = { ...HEADERS, 'user-agent': userAgent }
  const request = new URL(address).protocol === 'https:' ? requestSecure : requestPlain
  return new Promise((resolve, reject) => {
    request(address, { agent: false, ...way, headers, signal, maxHeaderSize: 2 ** 17 }, resolve)
      .on('error', reject)
      .end()
  })
}
