/*
 * Sends real requests through this folder's functions to servers on the loopback address, and
 * checks mainly the sentences that a user would read when one fails. A test hands its listener to
 * `serve`, which keeps the server in a shared variable and answers with an address. `afterEach`
 * closes whatever that variable holds, so a test may start one server that way. The two tests of
 * certificates do without it: one runs its own https server, the other needs no network.
 */
import { once } from 'node:events'
import { readFileSync } from 'node:fs'
import { createServer, type RequestListener, type Server } from 'node:http'
import { createServer as createSecureServer } from 'node:https'
import type { AddressInfo } from 'node:net'
import { afterEach, describe, expect, it, onTestFinished } from 'vitest'
import { encryptionAdvice, getJson, sendRequest } from './index.ts'

let server: Server | undefined

/**
 * Port 0 lets the system pick a free one, which is known only once the server listens. The
 * `key=secret` in the address lets a test notice when an error message repeats more than the host.
 */
async function serve(listener: RequestListener): Promise<string> {
  server = createServer(listener)
  await new Promise<void>(done => server?.listen(0, '127.0.0.1', done))
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1?key=secret`
}

// Some tests leave an answer unfinished, and `close` alone would wait for those connections.
afterEach(() => {
  server?.closeAllConnections()
  server?.close()
})

describe('a request to an outside service', () => {
  it('sends JSON and reads JSON', async () => {
    const address = await serve(async (request, response) => {
      let text = ''
      for await (const piece of request) text += piece
      response.end(JSON.stringify({ method: request.method, got: JSON.parse(text) }))
    })
    expect(await getJson(address, { json: { a: 1 } })).toEqual({ method: 'POST', got: { a: 1 } })
  })

  // Each row holds a name, a status, a body and the sentence expected. For the list, `textIn`
  // takes the first item, then `error`, then `message`. `reasonIn` cuts the "!" off, and `refusal`
  // adds its own full stop.
  it.each([
    [
      'a refusal with its reason',
      401,
      '{"error":{"message":"invalid key."}}',
      /answered 401: invalid key\.$/,
    ],
    [
      'a refusal in a list',
      400,
      '[{"error":{"code":400,"message":"No such field!"}}]',
      /400: No such field\.$/,
    ],
    ['a refusal of a field', 422, '{"detail":[{"loc":["body"],"msg":"Too much"}]}', /422: Too much\.$/],
    ['a refusal without one', 502, '<html>', /answered 502\. Try again later\.$/],
    ['an answer that is no JSON', 200, '<html>', /can't be read/],
  ])('says what happened: %s', async (_name, status, body, sentence) => {
    const address = await serve((_request, response) => response.writeHead(status).end(body))
    // Should the request succeed, `error` is the parsed answer, which has no `message`, and the
    // next line fails.
    const error = await getJson(address).catch((failure: Error) => failure)
    expect((error as Error).message).toMatch(sentence)
    expect((error as Error).message).not.toContain('secret')
  })

  it('blames the key, not the network, for a character that no header can carry', async () => {
    const address = await serve((_request, response) => response.end('{}'))
    // Curly quotes lie beyond Latin-1, so `Headers` throws before anything is sent.
    const asked = getJson(address, { headers: { 'x-api-key': 'sk-“secret”' } })
    await expect(asked).rejects.toThrow(/^The key holds a character that can't be sent/)
  })

  it('ends when nothing comes in time, also half-way through the answer', async () => {
    // The head and a first piece arrive, but no end. `getBytes` stops its timer only after the
    // body, so the 60 ms still run out.
    const address = await serve((_request, response) => void response.write('{"a":'))
    await expect(getJson(address, { timeoutMs: 60 })).rejects.toThrow(/did not answer within 0.06 seconds/)
  })

  it('leaves a stream alone once the answer has begun', async () => {
    const address = await serve((_request, response) => {
      response.write('one ')
      // 2500 ms is beyond the limit of 2000. The text arrives whole only because `sendRequest`
      // clears its timer once the head is there.
      setTimeout(() => response.end('two'), 2500)
    })
    const answer = await sendRequest(address, { timeoutMs: 2000 })
    expect(await answer.text()).toBe('one two')
  })

  it('says so where a certificate isn’t trusted', async () => {
    const pem = readFileSync(new URL('../../../../test/fixture/proxy.pem', import.meta.url))
    // This `server` hides the shared one, so `afterEach` doesn't see it and the test closes it
    // itself.
    const server = createSecureServer({ key: pem, cert: pem }).listen(0, '127.0.0.1')
    onTestFinished(() => void server.close())
    await once(server, 'listening')
    const asked = getJson(`https://127.0.0.1:${(server.address() as AddressInfo).port}/`)
    await expect(asked).rejects.toThrow(/can't be reached\. The certificate .* isn’t trusted/)
  })

  it.each([
    ['CERT_HAS_EXPIRED', /isn’t valid on \d+ \w+ \d{4}, which is this computer’s date\. Set the date/],
    ['SELF_SIGNED_CERT_IN_CHAIN', /isn’t trusted on this computer\. Open any page in your browser first/],
  ])('names what is most likely first where a certificate is refused with %s', (code, advice) => {
    // `fetch` wraps the real failure as a cause in the same way. The expired code would also match
    // the general pattern for `CERT_`, so the one for dates has to be tried first.
    const cause = Object.assign(new Error('certificate'), { code })
    expect(encryptionAdvice(new TypeError('fetch failed', { cause }))).toMatch(advice)
  })

  it('names a server that is not there, and keeps an abort an abort', async () => {
    await expect(getJson('http://127.0.0.1:1/')).rejects.toThrow(/127\.0\.0\.1:1 can't be reached/)
    // This server never answers, so nothing but the user's abort can end the request.
    const address = await serve(() => {})
    const user = new AbortController()
    const asked = getJson(address, { signal: user.signal })
    user.abort()
    await expect(asked).rejects.toHaveProperty('name', 'AbortError')
  })
})
