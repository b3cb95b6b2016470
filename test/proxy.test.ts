/*
 * Checks that the application reaches models and web pages through a proxy, but a model on this
 * machine directly. The proxy notes each target it is asked for and leads every tunnel to one
 * local HTTPS server, which answers for all sites. The test compares those notes with the hosts
 * that should have needed the proxy.
 */
import { readFileSync } from 'node:fs'
import { createServer, type IncomingMessage } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import { type AddressInfo, connect, type Socket } from 'node:net'
import { fileURLToPath } from 'node:url'
import { expect } from 'vitest'
import { environment } from '../scripts/setup/desktop.ts'
import { story } from './story.ts'
import { startVendors } from './vendors/index.ts'

const vendors = await startVendors()
const certificate = fileURLToPath(new URL('fixture/proxy.pem', import.meta.url))
/**
 * One PEM file holds both the key and the certificate, so it is read for each.
 */
const [key, cert] = [readFileSync(certificate), readFileSync(certificate)]

/** A proxy that decrypts all connections, as some companies have it. It answers in place of every site. */
async function startCompanyProxy() {
  const asked: string[] = []
  const sites = createSecureServer({ key, cert }, (request, response) => {
    if (request.headers.host !== 'news.example') {
      return void vendors.anthropic.serve(request.url ?? '', request, response)
    }
    const article =
      '<article>Lamps have become cheaper since the spring, says the ministry of light.</article>'
    response.writeHead(200, { 'content-type': 'text/html' }).end(article)
  })
  // Requests that don't ask for a tunnel are noted and refused. A plain HTTP call to the near
  // model would fail here and also show up in the list.
  const proxy = createServer((request, response) => {
    asked.push(request.url ?? '')
    response.writeHead(502).end()
  })
  // The wanted host is only noted. Whether it is api.anthropic.com:443 or news.example:443, the
  // tunnel ends at the same local server, which tells them apart by the Host header.
  proxy.on('connect', ({ url = '' }: IncomingMessage, client: Socket) => {
    asked.push(url)
    const onward = connect((sites.address() as AddressInfo).port, '127.0.0.1')
    // When one end fails or closes, the other is destroyed too, so no half-open tunnel is left.
    for (const [end, other] of [
      [client, onward],
      [onward, client],
    ] as const)
      end.on('error', () => other.destroy()).on('close', () => other.destroy())
    // The client starts TLS only after this answer, so it has to come before the piping.
    client.write('HTTP/1.1 200 Connection established\r\n\r\n')
    client.pipe(onward).pipe(client)
  })
  for (const server of [sites, proxy]) {
    await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
    server.unref()
  }
  return { asked, address: `http://127.0.0.1:${(proxy.address() as AddressInfo).port}` }
}

story(
  'where only a proxy leads out, models and pages are reached through it, and nothing near',
  async ({ start }) => {
    const proxy = await startCompanyProxy()
    const env = { ...environment({ env: { npm_config_proxy: proxy.address } }), SSL_CERT_FILE: certificate }
    const app = await start({ env, fromSources: true })
    const { page } = await app.window()
    const tests = await page.evaluate(async baseUrl => {
      const { providers } = window.tavik
      const shared = { defaultModel: '', enabled: true } as const
      const far = await providers.add(
        { ...shared, vendor: 'anthropic', name: 'Far', type: 'cloud' },
        'sk-right',
      )
      const near = await providers.add(
        { ...shared, vendor: 'ollama', name: 'Near', type: 'local', baseUrl },
        '',
      )
      return [await providers.test(far.id), await providers.test(near.id)]
    }, vendors.ollama.baseUrl)
    expect(tests).toMatchObject([{ available: true }, { available: true }])

    const read = await app.call('browser', 'readSources', ['https://news.example/'])
    expect(read).toMatchObject([{ ok: true, text: expect.stringContaining('cheaper') }])
    // A set, since a host may be asked for more than once. The near model's address must not be in
    // it.
    expect(new Set(proxy.asked)).toEqual(new Set(['api.anthropic.com:443', 'news.example:443']))
  },
)
