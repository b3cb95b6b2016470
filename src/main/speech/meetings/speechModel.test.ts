/*
 * Runs the model's download through its message channels against a local HTTP server. Each test
 * puts its own answer into the shared serve, to which the server's redirect leads. The address is
 * replaced before the handlers are imported and registered. The tests share one model path and
 * build on each other: the first stores a model, and the last removes it.
 */
import { existsSync, statSync } from 'node:fs'
import { createServer, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { replaceAddresses } from '../../../../test/vendors/index.ts'

/**
 * The smallest size that validateGgmlModel accepts, since it refuses only files below 100 MiB.
 */
const SIZE = 100 * 1024 * 1024
/**
 * Read as a little-endian number, the bytes 6c 6d 67 67 give 0x67676d6c, which validateGgmlModel
 * looks for.
 */
const head = Buffer.from('lmgg')

let serve = (_response: ServerResponse): void => {}
const server = createServer((asked, response) => {
  if (asked.url === '/model') response.writeHead(302, { location: '/elsewhere' }).end()
  else serve(response)
})
await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
server.unref()
replaceAddresses({ 'speech-model': `http://127.0.0.1:${(server.address() as AddressInfo).port}/model` })
await import('../../frame/storage/testing.ts')
const { registerMeetingIpc } = await import('./index.ts')
const { validateGgmlModel, whisperModelPath } = await import('./speechModel.ts')
registerMeetingIpc(async () => '')

const announce = (response: ServerResponse) => response.writeHead(200, { 'content-length': SIZE })
const isTidy = () => !existsSync(`${whisperModelPath()}.part`)

test('the model is fetched, and a later download that fails leaves it as it is', async () => {
  serve = response => announce(response).end(Buffer.concat([head, Buffer.alloc(SIZE - 4)]))
  const both = [request('meeting:modelDownload'), request('meeting:modelDownload')]
  expect(await Promise.all(both)).toEqual([{ ok: true }, { ok: true }])
  expect(await request('meeting:modelStatus')).toMatchObject({ model: true, sizeBytes: SIZE, download: null })

  // The first fails by its status, the second while its body is read. The third arrives whole, but
  // is too small for a model.
  const failures: [typeof serve, RegExp][] = [
    [response => response.writeHead(429).end(), /answered 429\. Try again later/],
    [
      response => announce(response).write(head, () => response.destroy()),
      /broke off\. Check the connection/,
    ],
    [response => response.end('<html>'), /sent something else/],
  ]
  for (const [fault, sentence] of failures) {
    serve = fault
    expect(await request('meeting:modelDownload')).toEqual({
      ok: false,
      error: expect.stringMatching(sentence),
    })
    expect(validateGgmlModel(whisperModelPath())).toBe(true)
    expect(isTidy()).toBe(true)
  }
})

test('a download that stands still for half a minute ends', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  serve = response => announce(response).write(head)
  const download = request('meeting:modelDownload')
  // The fake clock stands still until the four bytes are counted, so the stall timer has been
  // refreshed and its 30 seconds then run out in full. setImmediate stays real, which lets the
  // network go on meanwhile.
  while (!(await request('meeting:modelStatus')).download?.receivedBytes) await new Promise(setImmediate)
  vi.advanceTimersByTime(30_000)
  vi.useRealTimers()
  expect(await download).toEqual({ ok: false, error: expect.stringContaining('sent nothing for 30 seconds') })
})

test('to remove the model ends its download', async () => {
  serve = response => announce(response).write(head)
  const download = request('meeting:modelDownload')
  await vi.waitFor(async () => {
    expect((await request('meeting:modelStatus')).download).toEqual({ receivedBytes: 4, totalBytes: SIZE })
  }, 20_000)
  expect(await request('meeting:modelDelete')).toEqual({ ok: true })
  // The sentence is the abort's reason, which fetchModel throws in place of the request's own
  // error.
  expect(await download).toEqual({ ok: false, error: 'The download of the speech model was ended.' })
  expect(statSync(whisperModelPath(), { throwIfNoEntry: false })).toBeUndefined()
  expect(isTidy()).toBe(true)
})
