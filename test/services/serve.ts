import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { buffer } from 'node:stream/consumers'

/**
 * The next request that says this is carried out, and its answer lost on the way: the network has gone. For whoever asks, that is
 * a reset, or with `networkGone.ts` loaded, what macOS makes of it.
 */
export const network: { goesAfter?: RegExp } = {}

/**
 * Starts a server on this computer, and answers its address. It runs until the process ends. If `answer` never
 * resolves, it behaves like a service that doesn't respond.
 */
export async function serve(answer: (request: Request) => Response | Promise<Response>): Promise<string> {
  // On a busy machine, the usual five seconds can end while the next request is on its way.
  const server = createServer({ keepAliveTimeout: 60_000 }, async (incoming, outgoing) => {
    const { method = 'GET', url: path = '', headers } = incoming
    const body = await buffer(incoming)
    const request = new Request(`${url}${path}`, {
      method,
      headers: Object.entries(headers).map(([name, value]) => [name, String(value)]),
      body: body.length > 0 ? body : undefined,
    })
    const { status, headers: told, body: content } = await answer(request)
    if (network.goesAfter?.test(`${path} ${body}`)) {
      delete network.goesAfter
      incoming.socket.resetAndDestroy()
      return
    }
    outgoing.writeHead(status, Object.fromEntries(told))
    for await (const piece of content ?? []) outgoing.write(piece)
    outgoing.end()
  })
  await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
  server.unref()
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
  return url
}
