import { once } from 'node:events'
import { type IncomingMessage, request as requestOver } from 'node:http'
import { request as requestOverTls } from 'node:https'
import { Readable } from 'node:stream'
import { agentFor } from '../../../frame/http/index.ts'
import { orRefused, wellFormed } from './failures.ts'

/** How long a connection may take to come about, as with `fetch`. A server in another network lets everybody wait for minutes. */
const CONNECT_MS = 10_000

/**
 * As `fetchOrRefuse`, for servers that answer one request after the other. `fetch` gives up after five minutes without
 * an answer, and there the requests before this one can take longer.
 */
export async function fetchUnhurried(...[input, init = {}]: Parameters<typeof fetch>): Promise<Response> {
  const { url, method, headers, body } = new Request(input, wellFormed(init))
  const content = body && Buffer.from(await new Response(body).arrayBuffer())
  const ask = url.startsWith('https:') ? requestOverTls : requestOver
  const signal = init.signal ?? undefined
  const request = ask(url, {
    agent: await agentFor(url),
    method,
    headers: Object.fromEntries(headers),
    signal,
  }).end(content)
  setTimeout(() => {
    const isConnected = request.socket?.connecting === false
    if (!isConnected) request.destroy(Object.assign(new Error('Nobody answers'), { code: 'ETIMEDOUT' }))
  }, CONNECT_MS).unref()
  const [answer]: IncomingMessage[] = await once(request, 'response').catch(cause => {
    signal?.throwIfAborted()
    throw new TypeError(`The request failed: ${cause.code}`, { cause })
  })
  const { statusCode: status, headers: given } = answer as IncomingMessage
  const stream = Readable.toWeb(answer as IncomingMessage) as unknown as ReadableStream
  return orRefused(new Response(stream, { status, headers: given as Record<string, string> }))
}
