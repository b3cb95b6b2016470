import type { Protocol } from 'electron'
import { mainOrigin } from './pages.ts'
import { isReady, requireReady } from './ready.ts'
import { type Answer, answerRequests, type PageRequest } from './requests.ts'

/**
 * The largest part of a file that is sent at once, since other requests wait meanwhile. A player asks for the rest
 * later.
 */
const mostAtOnce = 2 ** 20

const handled = new Set<string>()
const standard = new Set<string>()

export const protocol: Pick<Protocol, 'registerSchemesAsPrivileged' | 'handle'> = {
  // A browser loads images, audio and video from any scheme, and never allows a page to fetch() one. So this changes
  // nothing.
  registerSchemesAsPrivileged(schemes) {
    if (isReady())
      throw new Error('protocol.registerSchemesAsPrivileged should be called before app is ready')
    for (const { scheme, privileges } of schemes) if (privileges?.standard) standard.add(scheme)
  },
  handle(scheme, handler) {
    requireReady('protocol.handle can only be used after app is ready')
    if (handled.has(scheme)) throw new Error(`Failed to register protocol: ${scheme}`)
    handled.add(scheme)
    const answer = async ({ url, method, headers, body }: PageRequest) =>
      toAnswer(await handler(new Request(url, { method, headers, body: body && new Uint8Array(body) })))

    const media = mediaAddress(scheme)
    answerRequests(media, request =>
      answer({ ...request, url: decodeURIComponent(request.url.slice(media.length)) }),
    )
    answerRequests(`${scheme}:`, request => {
      const url = standard.has(scheme) ? asStandard(request.url) : request.url
      return request.type === 'Media'
        ? redirect(media + encodeURIComponent(url))
        : answer({ ...request, url })
    })
  },
}

/**
 * A player asks for parts of a file only at a web address. It is redirected to this one, which belongs to the page's
 * own site.
 */
const mediaAddress = (scheme: string) => `${mainOrigin}.${scheme}/`

const redirect = async (location: string): Promise<Answer> => ({
  status: 302,
  headers: [['location', location]],
  body: new Uint8Array(),
})

/**
 * An address as Electron would give it. For standard schemes, the part after the slashes is a host, in small letters.
 */
function asStandard(address: string): string {
  const [scheme = '', rest = ''] = address.split(/:\/*(.*)/s)
  return URL.canParse(`http://${rest}`) ? new URL(`http://${rest}`).href.replace('http', scheme) : address
}

async function toAnswer(response: Response): Promise<Answer> {
  const { status } = response
  const headers = new Headers(response.headers)
  const range = /^bytes (\d+)-(\d+)\/(.+)$/.exec(headers.get('content-range') ?? '')
  const body = await readBody(response, status === 206 && range ? mostAtOnce : Number.POSITIVE_INFINITY)
  if (range) {
    const from = Number(range[1])
    headers.set('content-range', `bytes ${from}-${from + body.length - 1}/${range[3]}`)
  }
  headers.set('content-length', String(body.length))
  return { status, headers: [...headers], body }
}

async function readBody(response: Response, most: number): Promise<Buffer> {
  const chunks: Uint8Array[] = []
  let length = 0
  // Leaving the loop early cancels the rest.
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk)
    length += chunk.length
    if (length >= most) break
  }
  return Buffer.concat(chunks).subarray(0, most)
}
