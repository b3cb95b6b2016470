import { ExplainedError, withoutSecrets } from '../errors/index.ts'
import { sendChange } from './changes.ts'
import { proxyFor, untilTrusting } from './wayOut.ts'

export { countingChanges, discountChange, type SentChanges } from './changes.ts'
export { isBlockedAddress, isNear } from './near.ts'
export { agentFor, findWayOut, proxyFor, untilTrusting } from './wayOut.ts'

export interface Outgoing {
  /** What the user calls the service. If it is missing, error messages name the host. */
  readonly service?: string
  readonly method?: string
  readonly headers?: Readonly<Record<string, string>>
  /** Sent as JSON, with its content type. */
  readonly json?: unknown
  readonly body?: RequestInit['body']
  /** How long the answer's head may take; with `getJson`, `getText` and `getBytes`, the whole answer. 30 seconds when absent. */
  readonly timeoutMs?: number
  /** Ends the request at once, also while the answer's body is being read. */
  readonly signal?: AbortSignal
  /** "manual" gives a redirect as the answer. If absent, redirects are followed. */
  readonly redirect?: 'follow' | 'manual'
}

/** An outside service that can't be reached in time, or whose answer is a refusal. */
export class HttpError extends ExplainedError {
  override readonly name = 'HttpError'
  readonly status: number | null
  /** The refusal's text as the service sent it, at most 2,000 characters. */
  readonly body: string
  /** The refusal's headers, if whoever asked has kept them. */
  readonly headers: Headers | undefined
  /** Whether the service may have received the request, even if it hasn't answered. */
  readonly wasSent: boolean
  /** Whether there was no connection, or the network went in the middle of it. */
  readonly isOffline: boolean

  constructor(
    message: string,
    status: number | null = null,
    body = '',
    options?: ErrorOptions & { readonly headers?: Headers | undefined },
  ) {
    super(message, message, options)
    this.status = status
    this.headers = options?.headers
    this.body = withoutSecrets(body)
    this.wasSent = !isUnsent(options?.cause)
    this.isOffline = isOffline(options?.cause)
  }
}

const NO_CONNECTION = [
  'ECONNREFUSED',
  'ENOTFOUND',
  'EAI_AGAIN',
  'EHOSTUNREACH',
  'ENETDOWN',
  'ENETUNREACH',
  'UND_ERR_CONNECT_TIMEOUT',
]

const reasonFor = (error: unknown): NodeJS.ErrnoException | undefined =>
  (error as { cause?: NodeJS.ErrnoException } | undefined)?.cause

const isOffline = (error: unknown): boolean => NO_CONNECTION.includes(reasonFor(error)?.code ?? '')

/** Some systems give the same code for a connection that was open, over which the request may have gone. */
const isUnsent = (error: unknown): boolean =>
  isOffline(error) && !/^(read|write)$/.test(reasonFor(error)?.syscall ?? '')

/** Sends a request and gives the answer, whatever its status, with its body still to be read. */
export async function sendRequest(address: string, outgoing: Outgoing = {}): Promise<Response> {
  const limit = timeLimit(address, outgoing)
  try {
    return await fetchWithin(address, outgoing, limit.signal)
  } catch (error) {
    throw unreachable(address, error, outgoing)
  } finally {
    limit.done()
  }
}

/** Sends a request and gives the answer's JSON; a status other than 2xx is an `HttpError`. */
export async function getJson<T = unknown>(address: string, outgoing: Outgoing = {}): Promise<T> {
  return parse<T>(outgoing.service ?? host(address), await getText(address, outgoing))
}

/** As `getJson`, but as text, for services that don't always answer with JSON. */
export async function getText(address: string, outgoing: Outgoing = {}): Promise<string> {
  return new TextDecoder().decode(await getBytes(address, outgoing))
}

/** As `getJson`, but as bytes. */
export async function getBytes(address: string, outgoing: Outgoing = {}): Promise<Uint8Array> {
  const limit = timeLimit(address, outgoing)
  try {
    const answer = await fetchWithin(address, outgoing, limit.signal)
    if (!answer.ok) {
      throw refusal(address, answer.status, await answer.text(), outgoing.service, answer.headers)
    }
    return new Uint8Array(await answer.arrayBuffer())
  } catch (error) {
    throw unreachable(address, error, outgoing)
  } finally {
    limit.done()
  }
}

/** The error for an answer that is a refusal. */
export function refusal(
  address: string,
  status: number,
  body: string,
  service?: string,
  headers?: Headers,
): HttpError {
  const reason = reasonIn(body)
  const advice = status >= 500 ? ' Try again later.' : ''
  return new HttpError(
    `${service ?? host(address)} answered ${status}${reason ? `: ${reason}` : ''}.${advice}`,
    status,
    body.slice(0, 2000),
    { headers },
  )
}

async function fetchWithin(address: string, outgoing: Outgoing, limit: AbortSignal): Promise<Response> {
  const { json } = outgoing
  const method = outgoing.method ?? (json === undefined && outgoing.body === undefined ? 'GET' : 'POST')
  const headers = headersOf(outgoing)
  const request = () =>
    fetch(address, {
      method,
      headers,
      body: json === undefined ? outgoing.body : wellFormedJson(JSON.stringify(json)),
      signal: outgoing.signal ? AbortSignal.any([outgoing.signal, limit]) : limit,
      redirect: outgoing.redirect,
    })
  return method === 'GET' ? request() : sendChange(request, isUnsent)
}

/** JSON without half characters, which are left where a text was cut. They alone are escaped in it. */
export const wellFormedJson = (json: string): string =>
  /\\ud[89a-f]/.test(json)
    ? JSON.stringify(JSON.parse(json), (_name, value) =>
        typeof value === 'string' ? value.toWellFormed() : value,
      )
    : json

/**
 * The request's headers. If a key was pasted with quotation marks or a line break they can't be sent, and the error
 * must not show the key.
 */
function headersOf({ json, headers }: Outgoing): Headers {
  try {
    return new Headers(json === undefined ? headers : { 'content-type': 'application/json', ...headers })
  } catch {
    throw new HttpError(
      "The key holds a character that can't be sent. Enter it again, without quotes or line breaks.",
    )
  }
}

/**
 * Aborts a request that takes too long. `AbortSignal.timeout` can't be stopped: it would outlive the request, and could
 * cut a stream that is being read.
 */
function timeLimit(address: string, { timeoutMs = 30_000 }: Outgoing) {
  const limit = new AbortController()
  let timer: NodeJS.Timeout | undefined
  let isDone = false
  const begin = () => {
    if (!isDone) timer = setTimeout(() => limit.abort(new TimeOut(timeoutMs)), timeoutMs)
  }
  const trusting = untilTrusting(address)
  if (trusting) void trusting.then(begin)
  else begin()
  const done = () => {
    isDone = true
    clearTimeout(timer)
  }
  return { signal: limit.signal, done }
}

class TimeOut extends Error {
  readonly ms: number
  constructor(ms: number) {
    super('timeout')
    this.ms = ms
  }
}

/**
 * The error for a request that got no answer. It names only the host, since an address can carry a key. If the caller
 * has aborted the request, their own error is passed on.
 */
function unreachable(address: string, error: unknown, outgoing: Outgoing): unknown {
  if (outgoing.signal?.aborted || error instanceof HttpError) return error
  const service = outgoing.service ?? host(address)
  if (error instanceof TimeOut) {
    return new HttpError(`${service} did not answer within ${error.ms / 1000} seconds. Try again later.`)
  }
  const advice = encryptionAdvice(error)
  if (advice) return new HttpError(`${service} can't be reached. ${advice}`, null, '', { cause: error })
  const code = (error as { cause?: { code?: string } }).cause?.code
  const proxy = URL.canParse(address) ? proxyFor(address) : undefined
  const places = proxy
    ? `the connection, the proxy ${proxy.host} and the address`
    : 'the connection and the address'
  return new HttpError(`${service} can't be reached${code ? ` (${code})` : ''}. Check ${places}.`, null, '', {
    cause: error,
  })
}

/** What led to an error: clients wrap it in others that only say that they have failed. */
export const rootOf = (error: NodeJS.ErrnoException): NodeJS.ErrnoException =>
  error.cause instanceof Error ? rootOf(error.cause) : error

/** What to do where only the encryption stands in the way. Node and Electron name that differently. */
export function encryptionAdvice(error: unknown): string | undefined {
  const { code, message } = rootOf(error as Error)
  const reason = `${code} ${message}`
  if (/wrong version number|ERR_SSL_PROTOCOL_ERROR/i.test(reason)) {
    return 'What answers there speaks http, not https: check how the address begins.'
  }
  if (/CERT_(NOT_YET_VALID|HAS_EXPIRED|DATE_INVALID)/.test(reason)) {
    const today = new Date().toLocaleDateString('en-GB', { dateStyle: 'long' })
    return `The certificate that came in its name isn’t valid on ${today}, which is this computer’s date. Set the date if it is wrong. If it is right, open any page in your browser: the network may want you to sign in.`
  }
  if (/\bCERT_|_CERT|LEAF_SIGNATURE/.test(reason)) {
    return 'The certificate that came in its name isn’t trusted on this computer. Open any page in your browser first: the network may want you to sign in. Where a company’s network looks into connections, add its certificate to those of the system, then start DuvevOV again.'
  }
}

function parse<T>(service: string, text: string): T {
  try {
    return JSON.parse(text) as T
  } catch {
    throw new HttpError(
      `${service} sent an answer that can't be read. Try again later.`,
      null,
      text.slice(0, 2000),
    )
  }
}

interface Reasoned {
  readonly message?: unknown
  readonly msg?: unknown
  readonly error?: unknown
  readonly detail?: unknown
}

/** Why a service refuses, worded to stand inside a sentence. Each service puts that in another place of its answer. */
export function reasonIn(body: string): string {
  try {
    return textIn(JSON.parse(body)).trim().replace(/[.!]$/, '').slice(0, 300)
  } catch {
    return ''
  }
}

function textIn(answer: unknown): string {
  if (typeof answer === 'string') return answer
  if (Array.isArray(answer)) return textIn(answer[0])
  if (typeof answer !== 'object' || !answer) return ''
  const { error, message, msg, detail }: Reasoned = answer
  return textIn(error ?? message ?? msg ?? detail)
}

const host = (address: string): string => (URL.canParse(address) ? new URL(address).host : 'The address')
