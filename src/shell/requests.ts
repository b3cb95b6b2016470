import type { HeadersReceivedResponse, OnHeadersReceivedListenerDetails } from 'electron'
import type { Session } from './browser/connection.ts'

export interface PageRequest {
  /** The kind of content that the page wants, such as `Image` or `Media`. */
  readonly type: string
  readonly url: string
  readonly method: string
  readonly headers: Readonly<Record<string, string>>
  readonly body: Buffer | undefined
}

export interface Answer {
  readonly status: number
  readonly headers: readonly (readonly [name: string, value: string])[]
  readonly body: Uint8Array
}

export interface Navigation {
  readonly frameId: string
  readonly url: string
}

type Answerer = (request: PageRequest) => Promise<Answer>

const answerers = new Map<string, Answerer>()
const guards = new Set<(navigation: Navigation) => boolean>()
let browser: Session | undefined

/** Answers all requests whose address begins with `start`, in every window. */
export function answerRequests(start: string, answerer: Answerer): void {
  answerers.set(start, answerer)
  intercept()
}

/** Adds a function that is asked before a page leads elsewhere. If it returns false, the page stays. */
export function guardNavigation(guard: (navigation: Navigation) => boolean): void {
  guards.add(guard)
}

export function interceptRequests(session: Session): void {
  browser = session
  session.on('Fetch.requestPaused', ({ requestId, frameId, resourceType, request }) => {
    const { url, method, headers } = request
    const refused = resourceType === 'Document' && ![...guards].every(guard => guard({ frameId, url }))
    const answerer = findAnswerer(url)
    const handled = refused
      ? session.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' })
      : answerer
        ? answerer({ type: resourceType, url, method, headers, body: bodyOf(request.postDataEntries) }).then(
            ({ status, headers, body }) =>
              session.send('Fetch.fulfillRequest', {
                requestId,
                responseCode: status,
                responseHeaders: headers.map(([name, value]) => ({ name, value })),
                body: Buffer.from(body.buffer, body.byteOffset, body.byteLength).toString('base64'),
              }),
            error => {
              console.error(`The answer to ${url} failed:`, error)
              return session.send('Fetch.failRequest', { requestId, errorReason: 'Failed' })
            },
          )
        : session.send('Fetch.continueRequest', { requestId })
    // The page may be gone by now, and then nobody needs the answer.
    handled.catch(() => {})
  })
  intercept()
}

/** The answerer for an address. If several fit, the one with the longest beginning. */
function findAnswerer(url: string): Answerer | undefined {
  const starts = [...answerers.keys()].filter(start => url.startsWith(start))
  return answerers.get(starts.toSorted((a, b) => b.length - a.length)[0] ?? '')
}

/**
 * Tells the browser which requests to pass on. It carries out commands in order, so this already counts for the next
 * page.
 */
function intercept(): void {
  void browser?.send('Fetch.enable', {
    patterns: [
      { urlPattern: '*', resourceType: 'Document' },
      ...[...answerers.keys()].map(start => ({ urlPattern: `${start}*` })),
    ],
  })
}

function bodyOf(entries: readonly { bytes?: string }[] | undefined): Buffer | undefined {
  return entries && Buffer.concat(entries.map(({ bytes = '' }) => Buffer.from(bytes, 'base64')))
}

export type HeadersListener = (
  details: Pick<OnHeadersReceivedListenerDetails, 'url' | 'responseHeaders'>,
  answer: (changed: HeadersReceivedResponse) => void,
) => void

/**
 * Lets the application change the headers with which a page arrives. The browser heeds new ones only on an answer of ours,
 * so this waits for the whole page.
 */
export function rewriteHeaders(session: Session, listener: HeadersListener): void {
  session.on(
    'Fetch.requestPaused',
    ({ requestId, request, responseStatusCode = 0, responseHeaders = [] }) => {
      const received: Record<string, string[]> = {}
      // The content comes unpacked.
      for (const { name, value } of responseHeaders)
        if (!/^content-(encoding|length)$/i.test(name)) received[name] = [...(received[name] ?? []), value]
      const isPage = responseStatusCode >= 200 && !(responseStatusCode >= 300 && responseStatusCode < 400)
      if (!isPage) return void session.send('Fetch.continueRequest', { requestId })
      listener({ url: request.url, responseHeaders: received }, ({ responseHeaders: changed = received }) => {
        const headers = Object.entries(changed).flatMap(([name, values]) =>
          [values].flat().map(value => ({ name, value })),
        )
        session
          .send('Fetch.getResponseBody', { requestId })
          .then(({ body, base64Encoded }) =>
            session.send('Fetch.fulfillRequest', {
              requestId,
              responseCode: responseStatusCode,
              responseHeaders: headers,
              body: base64Encoded ? body : Buffer.from(body).toString('base64'),
            }),
          )
          // The page may be gone by now.
          .catch(() => {})
      })
    },
  )
  void session.send('Fetch.enable', {
    patterns: [{ urlPattern: '*', resourceType: 'Document', requestStage: 'Response' }],
  })
}
