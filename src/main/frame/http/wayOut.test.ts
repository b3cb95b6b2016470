import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, onTestFinished, test, vi } from 'vitest'
import { agentFor, findWayOut, proxyFor } from './wayOut.ts'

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
      asked.push(url)
      socket.end('HTTP/1.1 502 Bad Gateway\r\n\r\n')
    })
    .listen(0, '127.0.0.1')
  onTestFinished(() => void proxy.close())
  await new Promise(done => proxy.once('listening', done))
  system.proxy = `127.0.0.1:${(proxy.address() as AddressInfo).port}`
  for (const name of ['https_proxy', 'HTTPS_PROXY', 'http_proxy', 'HTTP_PROXY', 'no_proxy'])
    vi.stubEnv(name, '')
  vi.stubEnv('NO_PROXY', 'Tools.Example:8443')

  findWayOut()
  await expect.poll(() => proxyFor('https://api.example/')?.host).toBe(system.proxy)
  for (const host of ['models.corp.example', 'tools.example:8443', 'api.example']) {
    await expect(
      fetch(`https://${host}/`, { headers: { authorization: 'Bearer sk-secret' } }),
    ).rejects.toThrow()
  }
  expect(asked).toEqual(['api.example:443'])
  expect(await agentFor('https://slow.corp.example/')).toBe(false)
})
