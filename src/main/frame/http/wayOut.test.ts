/*
 * Checks which way requests take out of the program: through a proxy or directly, and with which
 * certificates. Local servers play the proxy and the site, while mocks stand in for Electron's
 * session, `node:tls` and `node:worker_threads`. The mocks hold for the whole file, and the tests
 * steer them through `system` and read `calls`. The last test loads the modules afresh, because it
 * pretends to run in Electron on macOS.
 */
import { readFileSync } from 'node:fs'
import { createServer } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import {
  type AddressInfo,
  connect,
  getDefaultAutoSelectFamilyAttemptTimeout,
  setDefaultAutoSelectFamilyAttemptTimeout,
} from 'node:net'
import type { WorkerOptions } from 'node:worker_threads'
import { expect, onTestFinished, test, vi } from 'vitest'
import { agentFor, findWayOut, proxyFor } from './wayOut.ts'

/**
 * `vi.mock` is moved above the imports, so what its factory uses has to be hoisted too. The
 * proxy's port is filled in once it is known.
 */
const system = vi.hoisted(() => ({ proxy: '' }))
vi.mock('electron', () => ({
  session: {
    defaultSession: {
      resolveProxy: async (address: string) =>
        new URL(address).hostname.endsWith('corp.example') ? 'DIRECT' : `PROXY ${system.proxy}`,
    },
  },
}))

test('the proxy sees nothing that is meant for servers which the system or the user excepts from it', async () => {
  const asked: (string | undefined)[] = []
  const proxy = createServer()
    .on('connect', ({ url }, socket) => {
      // Notes the host and port that a client wants a tunnel to. The 502 then refuses it, so no
      // request gets further.
      asked.push(url)
      socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n')
    })
    .listen(0, '127.0.0.1')
  onTestFinished(() => void proxy.close())
  await new Promise(done => proxy.once('listening', done))
  system.proxy = `127.0.0.1:${(proxy.address() as AddressInfo).port}`
  for (const name of ['https_proxy', 'HTTPS_PROXY', 'http_proxy', 'HTTP_PROXY', 'no_proxy'])
    vi.stubEnv(name, '')
  // Comes after the loop, since Windows takes `no_proxy` and `NO_PROXY` for the same variable and
  // would empty it again. The capitals check that case doesn't matter.
  vi.stubEnv('NO_PROXY', 'Tools.Example:8443')

  findWayOut()
  // `findWayOut` returns before the system's proxy is known, so the test waits until it shows.
  await expect.poll(() => proxyFor('https://api.example/')?.host).toBe(system.proxy)
  for (const host of ['models.corp.example', 'tools.example:8443', 'api.example']) {
    await expect(
      fetch(`https://${host}/`, { headers: { authorization: 'Bearer sk-secret' } }),
    ).rejects.toThrow()
  }
  // All three requests fail, as names under `.example` lead nowhere. Only the one without an
  // exception may have reached the proxy.
  expect(asked).toEqual(['api.example:443'])
  expect(await agentFor('https://slow.corp.example/')).toBe(false)
})

test('an address of a server has a second to answer before the next one is tried', () => {
  // The test before has already called `findWayOut`. Without this other value, its 1000 could
  // still be in place and prove nothing.
  setDefaultAutoSelectFamilyAttemptTimeout(250)
  findWayOut()
  expect(getDefaultAutoSelectFamilyAttemptTimeout()).toBe(1000)
})

/**
 * The kinds of certificates that are read through the mocked module, which shows what this thread
 * has loaded itself.
 */
const calls = vi.hoisted((): unknown[] => [])
vi.mock(import('node:tls'), async original => {
  const tls = await original()
  const getCACertificates: typeof tls.getCACertificates = type => {
    calls.push(type)
    return tls.getCACertificates(type)
  }
  return { ...tls, getCACertificates }
})

const CERTIFICATE = readFileSync('test/fixture/proxy.pem', 'utf8')
vi.mock(import('node:worker_threads'), async original => {
  const threads = await original()
  /** Takes its time, and tells of one more certificate than the system has. */
  class Worker extends threads.Worker {
    constructor(code: string, options: WorkerOptions) {
      // The delay of 2500 ms is longer than the 2000 ms that the last test allows its request.
      super(`setTimeout(() => { ${code} }, 2500)`, options)
    }
    override emit(name: string, ...[told]: unknown[]): boolean {
      // `CERTIFICATE` is read only when a message comes, long after this hoisted factory has run.
      // Other events pass with their first argument unchanged.
      return super.emit(name, name === 'message' ? [...(told as string[]), CERTIFICATE] : told)
    }
  }
  return { ...threads, Worker: Worker as typeof threads.Worker }
})

test('on macOS, no window waits for the system’s certificates, but each request does', async () => {
  const site = createSecureServer({ key: CERTIFICATE, cert: CERTIFICATE }, (_request, response) =>
    response.end('Lamps'),
  )
  const proxy = createServer().on('connect', (_request, client) => {
    // Whatever host is asked for, the tunnel ends at the local site, so `news.example` needs no
    // name lookup.
    const onward = connect((site.address() as AddressInfo).port, '127.0.0.1')
    client.write('HTTP/1.1 200 Connection established\r\n\r\n')
    client.pipe(onward).pipe(client)
  })
  for (const server of [site, proxy]) {
    await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
    onTestFinished(() => void server.close())
  }
  vi.stubEnv('HTTPS_PROXY', `http://127.0.0.1:${(proxy.address() as AddressInfo).port}`)
  Object.defineProperty(process, 'platform', { value: 'darwin' })
  Object.defineProperty(process.versions, 'electron', { value: '45.0.0', configurable: true })
  onTestFinished(() => void Reflect.deleteProperty(process.versions, 'electron'))
  // Without this, the import would give the modules already loaded, with the state that the
  // earlier tests left in them.
  vi.resetModules()
  const fresh = await import('./index.ts')
  fresh.findWayOut()
  // Succeeds only if its 2000 ms begin after the certificates have come. The plain `fetch` below
  // has to wait for them as well, or it would refuse the site's certificate.
  const asked = fresh.getText('https://news.example/', { timeoutMs: 2000 })
  const answer = await fetch('https://news.example/')
  expect([await answer.text(), await asked]).toEqual(['Lamps', 'Lamps'])
  // Reading "system" here would have held up this thread, and with it the windows.
  expect(calls).toEqual(['default'])
})
