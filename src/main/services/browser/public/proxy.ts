import { once } from 'node:events'
import { createServer, type IncomingMessage, request, type ServerResponse } from 'node:http'
import { request as requestSecure } from 'node:https'
import { type AddressInfo, connect, type Socket } from 'node:net'
import { pipeline } from 'node:stream/promises'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { proxyFor } from '../../../frame/http/index.ts'
import { checkAddress, type Way } from './guard.ts'

export interface Proxy {
  readonly address: string
  close(): void
}

/**
 * Opens the proxy through which a rendered page reaches the web. It has no other way out, and this one leads to public
 * addresses only.
 */
export async function openProxy(): Promise<Proxy> {
  const tunnels = new Set<Socket>()
  // If something fails, the connection is closed without an answer. The page notices that by itself.
  const server = createServer((incoming, outgoing) => {
    forward(incoming, outgoing).catch(() => outgoing.destroy())
  })
  server.on('connect', ({ url = '' }: IncomingMessage, client: Socket) => {
    tunnels.add(client)
    client.on('error', () => client.destroy()).on('close', () => tunnels.delete(client))
    tunnel(url, client).catch(() => client.destroy())
  })
  await new Promise<void>(resolve => server.listen(0, '127.0.0.1', resolve))
  return {
    address: `127.0.0.1:${(server.address() as AddressInfo).port}`,
    close() {
      server.close()
      server.closeAllConnections()
      for (const client of tunnels) client.destroy()
    },
  }
}

/** Passes on an unencrypted request, which names the whole address. */
async function forward(incoming: IncomingMessage, outgoing: ServerResponse): Promise<void> {
  const { url = '', method, headers } = incoming
  const check = await checkAddress(url)
  if ('refusal' in check) throw new ExplainedError(check.refusal)
  const onward = request(url, { agent: false, ...check.way, method, headers })
  // The connection can still fail after the answer has begun, and then nothing else would notice.
  onward.on('error', () => outgoing.destroy())
  outgoing.on('close', () => onward.destroy())
  incoming.pipe(onward)
  const [answer] = (await once(onward, 'response')) as [IncomingMessage]
  outgoing.writeHead(answer.statusCode ?? 502, answer.headers)
  await pipeline(answer, outgoing)
}

/** Opens a tunnel for encrypted pages and WebSockets, which name only a host and its port. */
async function tunnel(place: string, client: Socket): Promise<void> {
  const check = await checkAddress(`http://${place}/`)
  if ('refusal' in check) throw new ExplainedError(check.refusal)
  const onward = await ('agent' in check.way ? connectThrough(place) : connectTo(place, check.way))
  onward.on('error', () => client.destroy()).on('close', () => client.destroy())
  if (client.destroyed) return void onward.destroy()
  client.on('close', () => onward.destroy())
  client.write('HTTP/1.1 200 Connection established\r\n\r\n')
  onward.pipe(client).pipe(onward)
}

async function connectTo(place: string, way: Way): Promise<Socket> {
  const { hostname, port } = new URL(`https://${place}/`)
  const onward = connect({ host: hostname.replace(/^\[|\]$/g, ''), port: Number(port) || 443, ...way })
  await once(onward, 'connect')
  return onward
}

/** Asks the user's own proxy for a tunnel. */
async function connectThrough(place: string): Promise<Socket> {
  const proxy = proxyFor(`https://${place}/`)
  if (!proxy) throw new Error(`No proxy leads to ${place} any more.`)
  const login = decodeURIComponent(`${proxy.username}:${proxy.password}`)
  const headers = {
    host: place,
    ...(proxy.username && {
      'proxy-authorization': `Basic ${Buffer.from(login).toString('base64')}`,
    }),
  }
  const ask = proxy.protocol === 'https:' ? requestSecure : request
  const asked = ask(proxy.origin, { method: 'CONNECT', path: place, headers, agent: false }).end()
  const [answer, onward, begun] = (await once(asked, 'connect')) as [IncomingMessage, Socket, Buffer]
  onward.unshift(begun)
  if (answer.statusCode === 200) return onward
  onward.destroy()
  throw new Error(`The proxy answered ${answer.statusCode}.`)
}
