/*
 * Runs whole sign-ins against the real local listener, with `fetch` in the part of the browser. A
 * spy on `shell.openExternal` yields the address that would open, and the `state` in it lets a
 * test come back as the vendor's redirect would. `redirectUri` is set before each test, so
 * sign-ins begun within one test compete for the same port.
 */
import { createHash } from 'node:crypto'
import { once } from 'node:events'
import { createServer } from 'node:net'
import { shell } from 'electron'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { freePort } from '../../../../../test/process.ts'
import { type BrowserSignIn, cancelSignIns, signInWithBrowser } from './signIn.ts'

let redirectUri: string
beforeEach(async () => {
  redirectUri = `http://localhost:${await freePort()}/callback`
})
afterEach(() => vi.restoreAllMocks())

const signIn = (): BrowserSignIn<string> => ({
  redirectUri,
  authorizationEndpoint: 'https://vendor.example/authorize?tenant=a',
  parameters: { client_id: 'mine' },
  // Both arguments in one string can be split again, since a base64url verifier has no blank.
  exchange: async (code, verifier) => `${code} ${verifier}`,
  connected: () => ({ heading: 'Connected', account: 'ann <ann@example.org>' }),
  refused: 'OAuth error: ',
  unheard: 'Server error: ',
  timedOut: 'Timed out. Try again.',
})

/** Begins a sign-in and waits until its consent page is open in the browser. */
async function begin() {
  // Spying again gives the same spy with its old calls. Without `mockClear`, a second `begin()` in
  // a test would find the first one's call and read the wrong page.
  const opened = vi.spyOn(shell, 'openExternal').mockClear()
  // A sign-in can fail before its test awaits it, such as when another takes its place. Turned
  // into a value, that is no unhandled rejection.
  const result = signInWithBrowser(signIn()).then(
    value => ({ value }),
    (error: Error) => ({ error: error.message }),
  )
  await vi.waitFor(() => expect(opened).toHaveBeenCalled(), 20_000)
  const page = new URL(opened.mock.lastCall?.[0] ?? '')
  const back = (fields: Record<string, string>, host = 'localhost') => {
    const address = new URL(redirectUri)
    address.hostname = host
    address.search = new URLSearchParams(fields).toString()
    return fetch(address).then(answer => answer.text())
  }
  return { result, page, back, state: page.searchParams.get('state') ?? '' }
}

test.each(['127.0.0.1', '[::1]'])('a browser that comes back to %s brings the code', async host => {
  const { result, page, back, state } = await begin()
  const { tenant, client_id, redirect_uri, code_challenge } = Object.fromEntries(page.searchParams)
  expect({ tenant, client_id, redirect_uri }).toEqual({
    tenant: 'a',
    client_id: 'mine',
    redirect_uri: redirectUri,
  })

  expect((await fetch(new URL('/favicon.ico', redirectUri))).status).toBe(404)
  expect(await back({ code: '4/abc', state }, host)).toContain('<b>ann &lt;ann@example.org&gt;</b>')
  const [code, verifier = ''] = ((await result) as { value: string }).value.split(' ')
  expect(code).toBe('4/abc')
  expect(createHash('sha256').update(verifier).digest('base64url')).toBe(code_challenge)
  // The servers are closed before the sign-in settles, so nothing listens on the port by now.
  await expect(fetch(redirectUri)).rejects.toThrow()
})

test('whoever calls without the state of the present sign-in changes nothing, and isn’t quoted', async () => {
  const first = await begin()
  const second = await begin()
  expect(await first.result).toEqual({ error: 'Another sign-in took the place of this one.' })
  // No state, an empty one, and that of the sign-in that was replaced.
  for (const fields of [{}, { state: '' }, { state: first.state }] as Record<string, string>[]) {
    const page = await second.back({ ...fields, error: 'Call 555', error_description: 'Call 555', code: 'x' })
    expect(page).toContain('changed nothing')
    expect(page).not.toContain('555')
  }
  await second.back({ code: 'new', state: second.state })
  expect(await second.result).toEqual({ value: expect.stringMatching(/^new /) })
})

// In the second case, only the first line of the description is kept. Its full stop is dropped,
// since the sentence adds one before the advice.
test.each<[string, Record<string, string>, string]>([
  ['refuses', { error: 'access_denied' }, 'OAuth error: access_denied. Try again and allow access.'],
  [
    'is told why',
    { error: 'invalid_request', error_description: 'Not <b>registered</b>.\r\nTrace ID: 7' },
    'OAuth error: invalid_request: Not <b>registered</b>. Try again.',
  ],
  ['brings nothing', {}, 'OAuth error: Missing code or state mismatch. Try again.'],
])('a user who %s reads it in the browser and in the application', async (_, fields, sentence) => {
  const { result, back, state } = await begin()
  const page = await back({ ...fields, state })
  expect(page).toContain(sentence.replaceAll('<', '&lt;').replaceAll('>', '&gt;'))
  expect(await result).toEqual({ error: sentence })
})

test('what can end a sign-in without the browser leaves its port free', async () => {
  const cancelled = await begin()
  cancelSignIns()
  expect(await cancelled.result).toEqual({ error: 'The sign-in was cancelled.' })

  // The limit's timer is set when a sign-in starts, so the fakes must be there before `begin()`.
  // Advancing by 300,000 ms just reaches the limit.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const forgotten = await begin()
  vi.advanceTimersByTime(300_000)
  vi.useRealTimers()
  expect(await forgotten.result).toEqual({ error: 'Timed out. Try again.' })

  const other = createServer().listen(Number(new URL(redirectUri).port), '::1')
  await once(other, 'listening')
  const opened = vi.spyOn(shell, 'openExternal').mockClear()
  await expect(signInWithBrowser(signIn())).rejects.toThrow(/^Server error: Another program uses port \d+/)
  expect(opened).not.toHaveBeenCalled()
  other.close()
})

test('only what a browser opens is opened', async () => {
  const opened = vi.spyOn(shell, 'openExternal')
  const asked = signInWithBrowser({ ...signIn(), authorizationEndpoint: 'file:///bin/sh' })
  await expect(asked).rejects.toThrow('no browser can open')
  expect(opened).not.toHaveBeenCalled()
})

test('on Windows, a page with a long address is reached through this computer', async () => {
  const { platform } = process
  Object.defineProperty(process, 'platform', { value: 'win32' })
  onTestFinished(() => void Object.defineProperty(process, 'platform', { value: platform }))
  const opened = vi.spyOn(shell, 'openExternal').mockClear()
  // 10 × 300 = 3,000 characters, which takes the consent address beyond the 2,081 that are opened
  // directly on Windows.
  const scope = 'zone.read '.repeat(300)
  const result = signInWithBrowser({ ...signIn(), parameters: { scope } })
  await vi.waitFor(() => expect(opened).toHaveBeenCalled(), 20_000)
  const address = opened.mock.lastCall?.[0] ?? ''
  expect(address.length).toBeLessThan(100)
  // Not followed, the redirect shows its target. Otherwise `fetch` would go on to the vendor's
  // page.
  const { headers } = await fetch(address, { redirect: 'manual' })
  const page = new URL(headers.get('location') ?? '')
  expect(page.searchParams.get('scope')).toBe(scope)
  await fetch(`${redirectUri}?code=new&state=${page.searchParams.get('state')}`)
  expect(await result).toMatch(/^new /)
})
