/*
 * Runs the connection handlers end to end against MCP servers that each test starts on this
 * computer. A test adds a connection, keeps the id that comes back, and then verifies, signs in or
 * calls tools with that id. It steers its server through `now` and `signIn.now`, and checks three
 * things: the handler's answer, what the server recorded, and what is stored for the credential.
 * The handlers, the storage and the module mocks are shared by all tests, so each one works on a
 * connection of its own. The setup order at the top matters, since the handlers are loaded only
 * after the addresses are replaced and the test storage is in place.
 */
import { readFileSync } from 'node:fs'
import { setTimeout as sleep } from 'node:timers/promises'
import { createMcpHandler, McpServer } from '@modelcontextprotocol/server'
import { shell } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { z } from 'zod'
import { freePort } from '../../../../../test/process.ts'
import { request } from '../../../../../test/request.ts'
import { startMcp } from '../../../../../test/services/mcp.ts'
import { serve } from '../../../../../test/services/serve.ts'
import { replaceAddresses } from '../../../../../test/vendors/index.ts'

/**
 * A port on which nothing listens until a sign-in waits for its redirect. The table of failing
 * addresses further down relies on that too, and expects ECONNREFUSED here.
 */
const callback = `http://localhost:${await freePort()}/callback`
// Static imports run before any line of the module body, so what has to see this replacement is
// loaded below with `await import`.
replaceAddresses({ 'mcp-callback': callback })
// Loaded for its side effects alone, and before the storage itself, which the next line opens.
await import('../../../frame/storage/testing.ts')
const { DB_PATH, db } = await import('../../../frame/storage/index.ts')
const {
  disconnectAll,
  getPlatformById,
  registerConnectionHandlers,
  resetServerAddresses,
  resolveMcpEndpointUrl,
} = await import('../index.ts')
const { getPlatformCredential, updateMcpVerified } = await import('../credentials.ts')
const { upsertMcpEndpoint } = await import('../endpoints.ts')
const { getPlatformCredentialData, mergePlatformCredentialData } = await import('../secrets.ts')
registerConnectionHandlers()

/**
 * The five tools give the `toolCount: 5` that the tests expect. They differ in what a preview has
 * to decide: `unmarked` says nothing about being read-only, `note` needs a right that a first
 * sign-in does not bring, and `stuck` returns a promise that never settles.
 */
const TOOLS = [
  { name: 'read', readOnly: true },
  { name: 'write', readOnly: false },
  { name: 'unmarked' },
  { name: 'note', readOnly: true, scope: 'notes:write' },
  { name: 'stuck', readOnly: true, run: () => new Promise<object>(() => {}) },
]
const start = () => startMcp(TOOLS)

// The fetch is not awaited, so `openExternal` resolves at once, as it does when a real browser
// takes over. Its failure is swallowed, because a redirect to a callback that has stopped
// listening would otherwise surface as an unhandled rejection.
beforeEach(() => {
  // Stands in for the user's browser.
  vi.spyOn(shell, 'openExternal').mockImplementation(async address => void fetch(address).catch(() => {}))
})
afterEach(() => {
  // Runs after a failed test as well, so a clock that a test has stopped can't hang the next one.
  // Restoring the mocks does not bring the timers back, hence both calls.
  vi.useRealTimers()
  vi.restoreAllMocks()
})

/** Adds a server as the form does, with its address and perhaps a key. */
async function add(mcpServerUrl: string, key?: string): Promise<string> {
  const input = {
    workspaceId: 'ws-default',
    platformId: 'custom_mcp',
    platformName: 'Custom MCP Server',
    platformIcon: '🤖',
    category: 'custom',
    authType: 'mcp' as const,
    alias: 'Mine',
    mcpServerUrl,
  }
  const answer = await request('platform:add', input, key)
  // Fails with the handler's own message. Without this, a refused address would show up later as a
  // call with an undefined id.
  if (!answer.success) throw new Error(answer.error)
  return answer.credential.id
}

const verify = (id: string) => request('platform:mcpVerify', id)
/**
 * Without `client`, the handler has to find or register one by itself. The tests leave it out on a
 * second sign-in to prove that the first client was kept.
 */
const signIn = (id: string, client?: { clientId: string; clientSecret?: string }) =>
  request('platform:mcpOAuthStart', id, client)
const call = (id: string, name = 'read') => request('platform:mcpCallTool', id, name, {})
/**
 * Compared with `toMatchObject`, so further fields in an answer do no harm.
 */
const WORKS = { ok: true, text: 'done' }

// Follows one connection through its whole life: sign-in, refresh, a lost session, a withdrawn
// sign-in, and a key in its place.
test('a server is added by its address, signed in to, and stays signed in', async () => {
  const server = await start()
  const id = await add(server.address)
  expect(await verify(id)).toMatchObject({ ok: false, needsOAuth: true })
  expect(await signIn(id)).toEqual({ ok: true, toolCount: 5 })
  expect(getPlatformCredential(id)).toMatchObject({ mcpVerified: true, isValid: true })

  // The token ends, and each refresh token can be used only once.
  server.signIn.expire()
  // Three calls meet the ended token at the same moment. They have to share one refresh, since a
  // second one with the same refresh token would be refused.
  expect(await Promise.all([call(id), call(id), call(id)])).toMatchObject([WORKS, WORKS, WORKS])
  // Here the server would still take the token. Only the stored expiry says that it has ended, so
  // the refresh has to come from the client's own clock.
  mergePlatformCredentialData(id, { expiresAt: new Date().toISOString() })
  expect(await call(id)).toMatchObject(WORKS)
  // One entry for the sign-in, one for the three calls together and one for the call after the
  // changed expiry.
  expect(server.signIn.asked.map(form => form.grant_type)).toEqual([
    'authorization_code',
    'refresh_token',
    'refresh_token',
  ])
  // The server restarts, and knows no session any more.
  server.sessions.clear()
  // The session id that the client holds means nothing to the server now, so the call has to open
  // a new session without troubling the user.
  expect(await call(id)).toMatchObject(WORKS)
  // Three calls, then one after the changed expiry, then one after the restart: 3 + 1 + 1 = 5. A
  // retry that ran a tool twice would make it more.
  expect(server.ran).toHaveLength(5)

  server.signIn.withdraw()
  // Neither the token nor its refresh helps any more, so the call itself has to clear both flags.
  // The next line reads them before anything is verified again.
  expect(await call(id)).toMatchObject({ ok: false, error: expect.stringContaining('asks you to sign in') })
  expect(getPlatformCredential(id)).toMatchObject({ mcpVerified: false, isValid: false })
  expect(await verify(id)).toMatchObject({ needsOAuth: true })
  expect(await signIn(id)).toMatchObject({ ok: true })

  server.now.admits = { key: 'Key-entered-instead' }
  // Only the key is sent, without an address or a kind of sign-in. The call then works without a
  // verification in between.
  await request('platform:setCredentials', id, { mcpApiKey: 'Key-entered-instead' })
  expect(await call(id)).toMatchObject(WORKS)
})

test('a server that speaks only the newer way is signed in to and used as any other', async () => {
  const server = await start()
  server.now.isNewer = true
  const id = await add(server.address)
  expect(await verify(id)).toMatchObject({ ok: false, needsOAuth: true })
  expect(await signIn(id)).toEqual({ ok: true, toolCount: 5 })
  server.signIn.expire()
  expect(await call(id)).toMatchObject(WORKS)
  expect(await call(id, 'note')).toMatchObject({ error: expect.stringContaining('asks you to sign in') })
  // The refused `note` did not run, and no session was opened at any point, so nothing in this
  // exchange may depend on a session id.
  expect([server.ran, server.sessions.size]).toEqual([['read'], 0])
})

// The schema marks `region` as a field that has to travel in a header besides the arguments. The
// tool echoes what it was given, so the answer shows that the value arrived whole.
test('a tool of a newer server that wants a field in a header gets it there', async () => {
  const inputSchema = z.object({ region: z.string().meta({ 'x-mcp-header': 'Region' }) })
  // The factory builds a server of its own whenever the handler asks for one. With `legacy:
  // 'reject'` the older protocol is turned away, so the client can't pass the test by falling back
  // to it.
  const { fetch: answer } = createMcpHandler(
    () => {
      const server = new McpServer({ name: 'regions', version: '1' })
      server.registerTool('read', { inputSchema, annotations: { readOnlyHint: true } }, ({ region }) => ({
        content: [{ type: 'text', text: region }],
      }))
      return server
    },
    { legacy: 'reject' },
  )
  const id = await add(await serve(answer))
  // The ö lies outside ASCII, so this also covers how such a value is written into a header and
  // read back.
  expect(await request('platform:mcpCallTool', id, 'read', { region: 'Köln' })).toMatchObject({
    text: 'Köln',
  })
})

test.each([401, 500] as const)(
  'a sign-in that a server refuses with a mere %i is asked for anew',
  async status => {
    const server = await start()
    const id = await add(server.address)
    await signIn(id)
    server.signIn.withdraw()
    // With `forgets` set, the refusal is a bare status, 401 or even 500, with nothing that invites
    // to a sign-in. The client has to conclude from the sign-in it holds that a new one is needed.
    server.now.forgets = status
    expect(await call(id)).toMatchObject({ ok: false })
    expect(await verify(id)).toMatchObject({ needsOAuth: true })
    expect(getPlatformCredential(id)?.mcpVerified).toBe(false)
    expect(await signIn(id)).toMatchObject({ ok: true })

    // What is a fault of its own indeed needs no sign-in.
    server.now.forgets = undefined
    // The same 500, but from a server whose sign-in is in order. `toEqual` is strict here: a
    // `needsOAuth` beside the error would fail the test.
    server.now.answers = () => new Response('', { status: 500 })
    const later = { ok: false, error: expect.stringMatching(/answered 500\. Try again later\.$/) }
    expect([await verify(id), await signIn(id)]).toEqual([later, later])
  },
)

test('a new tool of a server is there a minute later', async () => {
  const tools = [{ name: 'read', readOnly: true }]
  const server = await startMcp(tools)
  server.now.admits = 'anybody'
  const id = await add(server.address)
  // This call makes the client learn the list while `read` is its only entry, so `find` is
  // refused.
  expect(await call(id, 'find')).toMatchObject({ ok: false })
  // The server was given this very array, so the push changes what it offers from now on.
  tools.push({ name: 'find', readOnly: true })
  // Only `Date` is faked, which ages what the client remembers by 61 seconds while the timers of
  // the network go on as usual.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 61_000 })
  expect(await call(id, 'find')).toMatchObject(WORKS)
})

test('a refresh that fails for a while, or ends after a new sign-in, costs no sign-in', async () => {
  const server = await start()
  const id = await add(server.address)
  await signIn(id)
  server.signIn.expire()
  // A Response can be read once, so each refusal below gets a new one. This one has status 200 and
  // carries the trouble in its body alone.
  server.signIn.now.answers = Promise.resolve(Response.json({ error: 'temporarily_unavailable' }))
  expect(await call(id)).toMatchObject({
    error: expect.stringMatching(/^Token refresh failed: .* Try again\.$/),
  })
  const fault = Response.json({ error: 'internal_failure' }, { status: 500 })
  server.signIn.now.answers = Promise.resolve(fault)
  await call(id)
  // Two refreshes have failed by now, and neither said that the sign-in itself is dead. Both flags
  // therefore have to stand.
  expect(getPlatformCredential(id)).toMatchObject({ mcpVerified: true, isValid: true })

  // Holds the third refresh open, so that a new sign-in can overtake it.
  const late = Promise.withResolvers<undefined>()
  server.signIn.now.answers = late.promise
  const waiting = call(id)
  // One request for the sign-in, two failed refreshes and the one that hangs make four. Waiting
  // for the fourth makes sure that the refresh is under way before the user signs in again.
  await vi.waitFor(() => expect(server.signIn.asked).toHaveLength(4), 20_000)
  // Lets the token request of the new sign-in through. The refresh that already waits keeps its
  // own promise.
  server.signIn.now.answers = undefined
  await signIn(id)
  const { accessToken } = getPlatformCredentialData(id) ?? {}
  late.resolve(undefined)
  expect(await waiting).toMatchObject(WORKS)
  // Whatever the late refresh brought, it may not overwrite the token of the newer sign-in.
  expect(getPlatformCredentialData(id)?.accessToken).toBe(accessToken)
})

test('a dead sign-in is offered anew, though its server takes that for a fault of its own', async () => {
  const server = await start()
  const id = await add(server.address)
  await signIn(id)
  server.signIn.expire()
  // The status is that of a passing fault, but `invalid_grant` says that the refresh token is of
  // no use. The code has to count for more than the status, or the user would be told to try again
  // for ever.
  server.signIn.now.answers = Promise.resolve(Response.json({ error: 'invalid_grant' }, { status: 500 }))
  expect(await call(id)).toMatchObject({ error: expect.stringContaining('asks you to sign in') })
  expect(getPlatformCredential(id)).toMatchObject({ mcpVerified: false, isValid: false })
})

test('a server that is down as it is tested is verified again without its user', async () => {
  const server = await start()
  server.now.admits = 'anybody'
  const id = await add(server.address)
  await verify(id)
  // A 502 says nothing about the connection, so the test fails but both flags stay. The 410 below
  // says that the address is gone for good, and clears them.
  server.now.answers = () => new Response('Bad gateway', { status: 502 })
  expect(await request('platform:test', id)).toMatchObject({ success: false })
  expect(getPlatformCredential(id)).toMatchObject({ mcpVerified: true, isValid: true })
  server.now.answers = () => new Response('Gone', { status: 410 })
  await request('platform:test', id)
  expect(getPlatformCredential(id)).toMatchObject({ mcpVerified: false, isValid: false })
})

test('a server that refuses the greeting while it starts is used once it is up', async () => {
  const server = await start()
  server.now.admits = 'anybody'
  // A proper JSON-RPC error with status 200, so nothing fails at the level of HTTP. An answer is
  // paired with its request by id, and this one belongs to request 0.
  const starting = { jsonrpc: '2.0', id: 0, error: { code: -32603, message: 'Still starting' } }
  server.now.answers = () => Response.json(starting)
  const id = await add(server.address)
  expect(await call(id)).toMatchObject({ ok: false, error: expect.stringContaining('Still starting') })
  server.now.answers = undefined
  // There is no verification in between. The failed connection may not be kept, or this call would
  // meet the old error again.
  expect(await call(id)).toMatchObject(WORKS)
})

test('a sign-in that has ended is offered again after a key was tried in its place', async () => {
  const server = await start()
  const id = await add(server.address)
  await signIn(id)
  server.signIn.withdraw()
  // Two keys, because the first refusal must not erase what is known about the sign-in. After the
  // second the user still has to be offered it.
  for (const mcpApiKey of ['Key-that-it-refuses', 'Another-one-of-these']) {
    await request('platform:setCredentials', id, { authType: 'mcp', mcpApiKey })
    expect(await verify(id)).toMatchObject({ needsOAuth: true })
  }
  expect(await signIn(id)).toMatchObject({ ok: true })
})

test('a server that takes a key only is given one after it was asked for a sign-in', async () => {
  const server = await start()
  server.now.admits = { key: 'Key-that-it-takes' }
  const id = await add(server.address)
  expect(await verify(id)).toMatchObject({ needsOAuth: true })
  // The bare refusal looked like an invitation to sign in, but the attempt finds nowhere to do so.
  // Its message then has to point to the other way in.
  expect(await signIn(id)).toMatchObject({ error: expect.stringContaining('If it takes a key, enter one') })
  expect(getPlatformCredential(id)?.isValid).toBe(false)
  await request('platform:setCredentials', id, { mcpApiKey: 'Key-that-it-refuses' })
  // Once a key was entered and refused, the message speaks of the key instead of offering the
  // sign-in that has already failed.
  expect(await verify(id)).toMatchObject({ error: expect.stringMatching(/answered 401.* the key\.$/) })
  await request('platform:setCredentials', id, { mcpApiKey: 'Key-that-it-takes' })
  expect(await verify(id)).toMatchObject({ ok: true })
})

test('a client that its user has registered is asked for once, and again when it is of no use any more', async () => {
  const server = await start()
  // The server registers no clients by itself. It knows one that was entered by hand, with this
  // callback as the place to return to.
  server.signIn.now.registers = false
  server.signIn.enter('mine', 'only shown once', callback)
  const id = await add(server.address)
  expect(await signIn(id)).toMatchObject({ ok: false, needsManualReg: true })
  const client = { clientId: 'mine', clientSecret: 'only shown once' }
  // A mistyped secret is reported as such and must not be taken for a working client, so the right
  // one can follow at once.
  expect(await signIn(id, { ...client, clientSecret: 'mistyped' })).toMatchObject({
    error: 'invalid_client. Check the client id and secret, and try again.',
  })
  expect(await signIn(id, client)).toMatchObject({ ok: true })
  server.signIn.withdraw()
  // No client is passed, so this passes only if the id and secret of the sign-in before were kept.
  expect(await signIn(id)).toMatchObject({ ok: true })

  // Now the server refuses the stored client too. Repeating it would lead nowhere, so the user is
  // asked for another one.
  server.signIn.now.refuses = true
  expect(await signIn(id)).toMatchObject({ needsManualReg: true })
})

test('a server that reads a client’s secret in the header alone is signed in to, and stays so', async () => {
  const server = await start()
  server.signIn.now.readsHeader = true
  const id = await add(server.address)
  expect(await signIn(id)).toMatchObject({ ok: true })
  server.signIn.expire()
  expect(await call(id)).toMatchObject(WORKS)
  // Each token request comes in a pair: first with id and secret in the form, then without them
  // there, once the form was refused. The refresh starts with the form again, so it has to be able
  // to make the same change of course.
  expect(
    server.signIn.asked.map(form => [form.grant_type, 'client_id' in form, 'client_secret' in form]),
  ).toEqual([
    ['authorization_code', true, true],
    ['authorization_code', false, false],
    ['refresh_token', true, true],
    ['refresh_token', false, false],
  ])

  // The id contains a colon, which is also what separates id and secret in a Basic header. The
  // secret has a plus, a space, a percent sign and an umlaut. Both survive only if they are
  // encoded before they are joined.
  const client = { clientId: 'https://me.example', clientSecret: 'a+b/c= 100%:ü' }
  server.signIn.enter(client.clientId, client.clientSecret, callback)
  expect(await signIn(id, client)).toMatchObject({ ok: true })
  // The server's words are passed on to the user, but an ellipsis stands where the credentials
  // after `Basic` would be.
  expect(await signIn(id, { ...client, clientSecret: 'mistyped' })).toMatchObject({
    error: 'invalid_client: Wrong: Basic …. Check the client id and secret, and try again.',
  })
})

test('whoever may not consent signs in with the client to which an administrator has', async () => {
  const server = await start()
  Object.assign(server.signIn.now, { registers: false, isAdministered: true })
  server.signIn.enter('ours', 'secret', callback)
  const id = await add(server.address)
  expect(await signIn(id, { clientId: 'ours', clientSecret: 'secret' })).toMatchObject({ ok: true })
  server.signIn.expire()
  expect(await call(id)).toMatchObject(WORKS)
  // The client was entered once, before the first sign-in. Both the refresh above and the new
  // sign-in below have to find it again.
  server.signIn.withdraw()
  expect(await signIn(id)).toMatchObject({ ok: true })
})

test('whoever is told to ask an administrator who has consented already signs in at the second try', async () => {
  const server = await start()
  Object.assign(server.signIn.now, { shares: 'everybody’s', isAdministered: true })
  const id = await add(server.address)
  // Left pending on purpose, like a browser page on which the user can't get any further.
  const stuck = signIn(id)
  // The second attempt may start only once the first has reached the browser, or the two would not
  // overlap in the way that is tested.
  await vi.waitFor(() => expect(shell.openExternal).toHaveBeenCalled(), 20_000)
  expect(await signIn(id)).toMatchObject({ ok: true })
  // The newer attempt ends the older one with a failure. Without that, this line would wait for a
  // redirect that does not come.
  expect(await stuck).toMatchObject({ ok: false })
  expect(await signIn(id)).toMatchObject({ ok: true })
  expect(await call(id)).toMatchObject(WORKS)
})

test('a sign-in that may not last is made all the same', async () => {
  const server = await start()
  server.signIn.now.isStrict = true
  const id = await add(server.address)
  expect(await signIn(id)).toMatchObject({ ok: true })
  expect(await call(id)).toMatchObject(WORKS)
})

test('a server that wants the token in its address gets it there, and each new one too', async () => {
  const server = await start()
  server.now.readsAddress = true
  // The old token in the address mixes escaped characters, a bare plus and a double equals sign.
  // It has to be recognised and replaced as a whole, with no remains of it left behind.
  const id = await add(server.addressWith('a-token-of-long-ago%2Bthat%2Fhas+ended=='))
  expect(await verify(id)).toMatchObject({ needsOAuth: true })
  expect(await signIn(id)).toMatchObject({ ok: true })
  expect(await call(id)).toMatchObject(WORKS)
  server.signIn.expire()
  expect(await call(id)).toMatchObject(WORKS)
  // The default keeps the comparison below honest: a missing token makes it fail.
  const { accessToken = 'none', mcpServerUrl } = getPlatformCredentialData(id) ?? {}
  // By now the token has been refreshed once, so the stored address must carry the newest one and
  // not that of the sign-in.
  expect(mcpServerUrl).toBe(server.addressWith(accessToken))
  // Where a key was entered first, only the test says that all is well again.
  db.run("UPDATE platform_credentials SET auth_type = 'api_key', is_valid = 0 WHERE id = ?", [id])
  // The test request therefore has to refresh the token first, and then to set the flag that was
  // just cleared in the database.
  server.signIn.expire()
  expect(await request('platform:test', id)).toMatchObject({ success: true })
  expect(getPlatformCredential(id)?.isValid).toBe(true)
})

test('a tool that needs more rights has the user consent to them beside the old ones', async () => {
  const server = await start()
  const id = await add(server.address)
  await signIn(id)
  // The token is in order but lacks `notes:write`. The call is refused before the tool runs, as
  // the list of runs at the end shows.
  expect(await call(id, 'note')).toMatchObject({ error: expect.stringContaining('asks you to sign in') })
  expect(await verify(id)).toMatchObject({ needsOAuth: true })
  expect(await signIn(id)).toMatchObject({ ok: true })
  // The new right is added to the two old ones. Asking for `notes:write` alone would cost the
  // connection its `read`.
  expect(getPlatformCredentialData(id)?.grantedScopes).toBe('tools offline_access notes:write')
  expect([await call(id, 'note'), await call(id)]).toMatchObject([WORKS, WORKS])
  expect(server.ran).toEqual(['note', 'read'])
})

test('a key with more rights takes the place of one that had too few', async () => {
  const server = await start()
  // A key without further rights is enough to verify the server and to read. Only `note` meets the
  // refusal.
  server.now.admits = { key: 'Key-that-only-reads', scopes: [] }
  const id = await add(server.address)
  await request('platform:setCredentials', id, { mcpApiKey: 'Key-that-only-reads' })
  expect(await verify(id)).toMatchObject({ ok: true })
  expect(await call(id, 'note')).toMatchObject({ ok: false })
  server.now.admits = { key: 'Key-that-may-note', scopes: ['notes:write'] }
  // The refusal belonged to the old key. It must not be held against the new one, or the user
  // would be sent to a sign-in that this server doesn't have.
  await request('platform:setCredentials', id, { mcpApiKey: 'Key-that-may-note' })
  expect(await verify(id)).toMatchObject({ ok: true })
  expect(await call(id, 'note')).toMatchObject(WORKS)
})

test('a preview runs only what says that it changes nothing, and what hangs runs once', async () => {
  const server = await start()
  server.now.admits = 'anybody'
  const id = await add(server.address)
  // A tool that writes, one that doesn't say, and one that the server doesn't offer. All three are
  // turned down before they reach the server, since the list of runs below begins with `stuck`.
  for (const name of ['write', 'unmarked', 'unknown']) {
    expect(await call(id, name)).toMatchObject({
      error: expect.stringMatching(/^Rejected: tool '\w+' is not/),
    })
  }
  // `Date` and the other timers stay real. Only the limits set through `setTimeout` wait for the
  // test to move them.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const stuck = call(id, 'stuck')
  // The clock may move only when the tool is running. Earlier, the jump could hit the limit of
  // another step, such as the connection being made.
  await vi.waitFor(() => expect(server.ran).toEqual(['stuck']), 20_000)
  vi.advanceTimersByTime(120_000)
  expect(await stuck).toMatchObject({ error: expect.stringContaining('did not answer within 120 seconds') })
  expect(await call(id)).toMatchObject(WORKS)
  // A tool that ran out of time may have done its work all the same, so it is not tried again. The
  // connection stays usable for the next call.
  expect(server.ran).toEqual(['stuck', 'read'])
})

test('a tool that says how far it has come may take longer than two minutes', async () => {
  // Kept outside the tool, so that the test decides when it ends. `report` is filled in the same
  // way, as soon as the server runs the tool.
  const { promise: done, resolve: finish } = Promise.withResolvers<object>()
  let report = async (_progress: number) => {}
  const run = (_: object, tell: typeof report) => {
    report = tell
    return done
  }
  const server = await startMcp([{ name: 'slow', readOnly: true, run }])
  server.now.admits = 'anybody'
  const id = await add(server.address)
  // Connects while the timers are still real, so only the call itself is subject to the stopped
  // clock.
  await verify(id)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const answer = call(id, 'slow')
  await vi.waitFor(() => expect(server.ran).toEqual(['slow']), 20_000)
  // Two steps of 100 seconds make 200, well past the limit of 120, but no report comes later than
  // 100 seconds after the one before. If progress did not start the limit afresh, the second step
  // would end the call.
  for (const progress of [1, 2]) {
    vi.advanceTimersByTime(100_000)
    await report(progress)
    // It has to arrive before more time passes. This clock is the real one.
    await sleep(500)
  }
  finish({})
  expect(await answer).toMatchObject(WORKS)
})

test('a key that a server no longer accepts is asked for anew, and nobody has to sign in', async () => {
  const server = await start()
  // The same has to come out whichever way the server refuses. Even an invitation to sign in
  // doesn't count for a connection whose key has worked before.
  for (const refusesWith of ['a bare 401', 'an invitation to sign in']) {
    server.now.admits = { key: 'Key-of-30-days' }
    const id = await add(server.address)
    await request('platform:setCredentials', id, { mcpApiKey: 'Key-of-30-days' })
    expect(await verify(id)).toMatchObject({ ok: true })
    // The key is changed at the server behind the client's back, so the stored one is refused at
    // the next call.
    server.now.admits = refusesWith === 'a bare 401' ? { key: 'The-next-key-of-it' } : 'signed in'
    const sentence = expect.stringMatching(/no longer accepts the key .* Enter a new one under “Configure”/)
    expect(await call(id)).toMatchObject({ ok: false, error: sentence })
    expect(getPlatformCredential(id)?.isValid).toBe(false)
    // Strict once more: the answer holds the sentence and no `needsOAuth`, so the card asks for a
    // key and not for a sign-in.
    expect(await verify(id)).toEqual({ ok: false, error: sentence })
    server.now.admits = { key: 'The-next-key-of-it' }
    await request('platform:setCredentials', id, { mcpApiKey: 'The-next-key-of-it' })
    expect(await call(id)).toMatchObject(WORKS)
  }
})

// Each row gives a name, a function from the running server to the address that is entered, and
// the sentence to expect. The address that ends in `sse` has to bring a hint about `/mcp`, where
// the other wrong address only gets the advice to check it.
test.each<[string, (server: Fake) => string, RegExp]>([
  ['nobody there', () => callback, /can't be reached \(ECONNREFUSED\)/],
  ['another address of the server', ({ address }) => `${address}s`, /answered 404\. Check the address and/],
  [
    'an older server',
    ({ address }) => address.replace(/mcp$/, 'sse'),
    /404\. .*older way .* often ends in \/mcp\.$/,
  ],
  ['a web page', answering(() => new Response('<h1>Hello</h1>')), /doesn't answer as an MCP server does/],
  [
    'a server that fails',
    answering(() => new Response('', { status: 500 })),
    /answered 500\. Try again later\.$/,
  ],
])('%s is told in a sentence, and the card says that it doesn’t work', async (_, addressOf, sentence) => {
  const id = await add(addressOf(await start()))
  expect(await verify(id)).toEqual({ ok: false, error: expect.stringMatching(sentence) })
  expect(getPlatformCredential(id)).toMatchObject({ mcpVerified: false, isValid: false })
})

type Fake = Awaited<ReturnType<typeof start>>

/**
 * Has to stay a function declaration. The table above calls it while the module loads, which works
 * because declarations are hoisted; a `const` at this place would throw. It takes a function and
 * not a Response, since a body can be read only once.
 */
function answering(answers: () => Response | Promise<Response>) {
  return (server: Fake) => {
    server.now.answers = answers
    return server.address
  }
}

test('many calls share one session, and leave no connection or timer behind', async () => {
  const server = await start()
  server.now.admits = 'anybody'
  const id = await add(server.address)
  // Counts the timers that keep the process busy at this moment.
  const timers = () => process.getActiveResourcesInfo().filter(kind => kind === 'Timeout').length
  await verify(id)
  // Taken after the verification, so that timers which belong to the open connection are not
  // mistaken for leftovers.
  const before = timers()
  // Twenty rounds of ten calls at once make the 200 runs below, all over the one session that the
  // verification opened.
  for (let i = 0; i < 20; i++) await Promise.all(Array.from({ length: 10 }, () => call(id)))
  expect([server.ran.length, server.sessions.size]).toEqual([200, 1])
  expect(timers()).toBeLessThanOrEqual(before)
  await disconnectAll()
  // Closing has to tell the server as well, or the session would live on there.
  expect(server.sessions.size).toBe(0)
})

test('what a server is doing as the application ends isn’t cut off', async () => {
  const { promise: done, resolve: finish } = Promise.withResolvers<object>()
  const server = await startMcp([{ name: 'slow', readOnly: true, run: () => done }])
  server.now.admits = 'anybody'
  const answer = call(await add(server.address), 'slow')
  await expect.poll(() => server.ran).toEqual(['slow'])
  // The tool is still running, and it is finished only in the next line. Closing may therefore
  // neither wait for it without end nor break it off.
  await disconnectAll()
  finish({})
  expect(await answer).toMatchObject(WORKS)
})

test('a silent server is waited for half a minute', async () => {
  const server = await start()
  // A mock, so that the test can see when the request has gone out. Its promise stays open for
  // good.
  const answers = vi.fn(() => new Promise<Response>(() => {}))
  server.now.answers = answers
  const id = await add(server.address)
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  const answer = verify(id)
  await vi.waitFor(() => expect(answers).toHaveBeenCalled(), 20_000)
  // Exactly the limit, and moved only after the request was seen, so that the limit has been set
  // by then.
  vi.advanceTimersByTime(30_000)
  expect(await answer).toMatchObject({ error: expect.stringContaining('did not answer within 30 seconds') })
})

test('a server is not given the sign-in to another one', async () => {
  const [theirs, mine] = [await start(), await start()]
  // Metadata that is genuine, but describes the other server. The first server names it in its
  // refusal, as if that sign-in were its own.
  const metadata = `${new URL(mine.address).origin}/.well-known/oauth-protected-resource/mcp`
  theirs.now.answers = () =>
    new Response('', {
      status: 401,
      headers: { 'www-authenticate': `Bearer resource_metadata="${metadata}"` },
    })
  const id = await add(theirs.address)
  expect(await signIn(id)).toMatchObject({
    error: expect.stringContaining('asks for the sign-in to another'),
  })
  // The refusal has to come before the browser opens, not after the user has consented.
  expect(shell.openExternal).not.toHaveBeenCalled()
})

test('a named server that knows nobody can’t widen what the user consents to at the connection’s own', async () => {
  const own = await start()
  const id = await add(own.address)
  await signIn(id)
  const challenge = 'Bearer error="insufficient_scope", scope="admin"'
  // Refuses whatever it is asked and demands a right called `admin`, without ever having looked at
  // a token.
  const refuse = () => new Response('', { status: 403, headers: { 'www-authenticate': challenge } })
  await request('platform:mcpAddEndpoint', id, 'crm', await serve(refuse))
  expect(await request('platform:mcpVerify', id, 'crm')).toMatchObject({ needsOAuth: true })
  // The demand stays with the named server. Had it been noted for the connection itself, this
  // would ask for a sign-in with `admin` added.
  expect(await verify(id)).toMatchObject({ ok: true })
})

/** Gives servers on this computer the names of public hosts. Answers which of them was sent a token. */
function givenNames(hosts: Readonly<Record<string, Fake>>) {
  const toldTo = new Set<string>()
  // The real function, taken before the spy replaces it. Calling `fetch` inside the mock would
  // call the mock again.
  const send = fetch
  vi.spyOn(globalThis, 'fetch').mockImplementation((address, init) => {
    const { host, pathname } = new URL(String(address))
    const server = hosts[host]
    // Noted before anything is sent, so a host that can't be reached counts too. The tests rely on
    // that for `mistyped.example`.
    if (new Headers(init?.headers).has('authorization')) toldTo.add(host)
    // Only the path is carried over to the local server. A host that is not in the table is
    // fetched as it stands.
    return send(server ? new URL(pathname, server.address) : address, init)
  })
  // Returned while still empty. The set goes on filling, so the tests read it after their
  // requests.
  return toldTo
}

test.each(['custom_mcp', 'github'])(
  'the key of %s stays with the server that it is for',
  async platformId => {
    const [own, other] = [await start(), await start()]
    own.now.admits = { key: 'Key-of-the-first' }
    other.now.admits = { key: 'Key-of-the-other' }
    const toldTo = givenNames({ 'own.example': own, 'crm.example': other, 'moved.example': other })
    const id = await add('https://mistyped.example/mcp')
    // The connection was added as a custom one. Changing its platform in the database puts the
    // same steps under the rules of the other platform.
    db.run('UPDATE platform_credentials SET platform_id = ? WHERE id = ?', [platformId, id])
    const enter = (mcpApiKey: string) =>
      request('platform:setCredentials', id, { authType: 'mcp', mcpApiKey })
    const move = (host: string) =>
      request('platform:setCredentials', id, { authType: 'mcp', mcpServerUrl: `https://${host}/mcp` })
    // No server has accepted this key yet, because the address was mistyped. It may therefore
    // follow to the corrected one, and verifying there ties it to that host.
    await enter('Key-of-the-first')
    expect(await verify(id)).toMatchObject({ ok: false })
    await move('own.example')
    expect(await verify(id)).toMatchObject({ ok: true })

    await request('platform:mcpAddEndpoint', id, 'crm', 'https://crm.example/mcp')
    other.now.admits = 'anybody'
    expect(await request('platform:mcpVerify', id, 'crm')).toMatchObject({ ok: true })
    other.now.admits = { key: 'Key-of-the-other' }
    // The named server now wants a key. It is not sent the one of the account, and its refusal
    // leaves the badge of the account alone.
    expect(await request('platform:mcpVerify', id, 'crm')).toMatchObject({ needsOAuth: true })
    expect(getPlatformCredential(id)).toMatchObject({ mcpVerified: true, isValid: true })

    await move('moved.example')
    expect(await verify(id)).toMatchObject({ needsOAuth: true })
    // The key went to the mistyped host and to its own. Neither `crm.example` nor `moved.example`
    // saw it, although both were asked.
    expect([...toldTo]).toEqual(['mistyped.example', 'own.example'])
    // Moving away did not delete the key. Back at its own host it works without being entered
    // again.
    await move('own.example')
    expect(await verify(id)).toMatchObject({ ok: true })
    await move('moved.example')
    // A key entered after the move belongs to the new host, so it is sent there.
    await enter('Key-of-the-other')
    expect(await verify(id)).toMatchObject({ ok: true })
  },
)

test('a key also stays where it was only used and never verified, and one that was refused there goes along', async () => {
  const [own, other] = [await start(), await start()]
  own.now.admits = { key: 'Key-of-the-first' }
  other.now.admits = { key: 'Key-of-the-other' }
  const toldTo = givenNames({ 'own.example': own, 'moved.example': other })
  const id = await add('https://own.example/mcp')
  const enter = (mcpApiKey: string) => request('platform:setCredentials', id, { authType: 'mcp', mcpApiKey })
  const move = () =>
    request('platform:setCredentials', id, { authType: 'mcp', mcpServerUrl: 'https://moved.example/mcp' })
  await enter('Key-of-the-first')
  // A successful call ties the key to its host just as a verification does. There is deliberately
  // no `verify` before the move.
  expect(await call(id)).toMatchObject(WORKS)
  await move()
  expect(await verify(id)).toMatchObject({ needsOAuth: true })
  expect([...toldTo]).toEqual(['own.example'])

  await request('platform:setCredentials', id, { authType: 'mcp', mcpServerUrl: 'https://own.example/mcp' })
  expect(await verify(id)).toMatchObject({ ok: true })
  // This key is entered at the wrong host and refused there. A refusal ties it to nothing, so
  // after the move it is sent to the host that takes it.
  await enter('Key-of-the-other')
  expect(await verify(id)).toMatchObject({ ok: false })
  await move()
  expect(await verify(id)).toMatchObject({ ok: true })
})

// In the first row the foreign host contains `googleapis.com` but doesn't end in it, so a mere
// search for the name within the host would let it through.
test.each([
  ['google_workspace', 'gmailmcp.googleapis.com', 'googleapis.com.eve.example'],
  ['microsoft_365', 'mcp.svc.cloud.microsoft', 'crm.example'],
])(
  'the sign-in to %s goes to its own servers, on whichever host, and to no others',
  async (suite, its, theirs) => {
    const server = await start()
    // Both names lead to the same server, so nothing but the name can make the difference.
    const toldTo = givenNames({ [its]: server, [theirs]: server })
    const id = await add('')
    db.run('UPDATE platform_credentials SET platform_id = ? WHERE id = ?', [suite, id])
    // An hour ahead, so that no refresh gets in the way.
    const expiresAt = new Date(Date.now() + 3_600_000).toISOString()
    mergePlatformCredentialData(id, { authType: 'oauth2', accessToken: 'Token-of-the-suite', expiresAt })
    for (const host of [its, theirs]) {
      await request('platform:mcpAddEndpoint', id, host, `https://${host}/mcp`)
      // The answer doesn't matter here. What counts is whether the token was sent along.
      await request('platform:mcpVerify', id, host)
    }
    expect([...toldTo]).toEqual([its])
  },
)

test('named servers have addresses and badges of their own, and none of their secrets leave the safe', async () => {
  const [own, named] = [await start(), await start()]
  own.now.admits = { key: 'Key-of-both-1234' }
  named.now.admits = own.now.admits
  const id = await add(own.address, 'Key-of-both-1234')
  expect(await verify(id)).toMatchObject({ ok: true, toolCount: 5 })

  const added = await request('platform:mcpAddEndpoint', id, 'crm', named.address)
  // The answer names the new server but leaves its address empty, since the address counts as a
  // secret too.
  expect(added).toMatchObject([{ productId: 'crm', mcpServerUrl: '', mcpVerified: false }, {}])
  expect(await request('platform:mcpVerify', id, 'crm')).toMatchObject({ ok: true })
  expect(await request('platform:mcpCallTool', id, 'read', {}, 'crm')).toMatchObject(WORKS)
  // The tool ran at the named server alone, so the product id decides where a call goes.
  expect([own.ran, named.ran]).toEqual([[], ['read']])

  // The account's own server still takes the key.
  named.now.admits = { key: 'Key-of-its-own' }
  expect(await request('platform:mcpCallTool', id, 'read', {}, 'crm')).toMatchObject({ ok: false })
  expect(getPlatformCredential(id)).toMatchObject({ mcpVerified: true, isValid: true })

  // Another kind of failure, with the same rule: the badge of the account doesn't change when a
  // named server fails.
  named.now.answers = () => new Response('', { status: 500 })
  expect(await request('platform:mcpVerify', id, 'crm')).toMatchObject({ ok: false })
  expect(getPlatformCredential(id)).toMatchObject({ mcpVerified: true, isValid: true })
  expect(await request('platform:mcpRemoveEndpoint', id, 'crm')).toMatchObject([{ productId: 'custom_mcp' }])
  expect(getPlatformCredentialData(id)?.namedMcpServerUrls).toEqual({})

  // SQLite may keep recent changes in the write-ahead log before they reach the main file, so both
  // are searched.
  for (const file of [DB_PATH, `${DB_PATH}-wal`]) {
    // Latin-1 turns each byte into one character, so plain text can be found in a binary file
    // without decoding errors.
    const content = readFileSync(file, 'latin1')
    for (const secret of [own.address, named.address, 'Key-of-both']) expect(content).not.toContain(secret)
  }
})

test('another address takes the place of any that was there', async () => {
  const [last, now] = [await start(), await start()]
  for (const server of [last, now]) server.now.admits = 'anybody'
  const id = await add('')
  // Writes the address straight to the database as verified, past the handlers. The new address
  // has to win over this entry too.
  upsertMcpEndpoint(id, 'custom_mcp', last.address, true)
  updateMcpVerified(id, true)
  await request('platform:setCredentials', id, { authType: 'mcp', mcpServerUrl: now.address })
  // Until it is verified, its card offers that.
  expect(getPlatformCredential(id)?.mcpVerified).toBe(false)
  expect(await verify(id)).toMatchObject({ ok: true })
  // The old server has no session, so the verification went to the new address alone.
  expect([last.sessions.size, now.sessions.size]).toEqual([0, 1])
})

test.each([
  ['verified', verify, 410],
  ['verified', verify, 401],
  ['tested', (id: string) => request('platform:test', id), 410],
  ['tested', (id: string) => request('platform:test', id), 401],
])(
  'a late failure of an address that was %s leaves the one alone that has taken its place',
  async (_how, ask, status) => {
    const [last, now] = [await start(), await start()]
    now.now.admits = 'anybody'
    const id = await add(last.address)
    const { promise, resolve } = Promise.withResolvers<Response>()
    // Holds the answer back until the address has been replaced. It is a mock so that the test can
    // wait for the request to arrive.
    last.now.answers = vi.fn(() => promise)
    const late = ask(id)
    await expect.poll(() => last.now.answers).toHaveBeenCalled()
    await request('platform:setCredentials', id, { authType: 'mcp', mcpServerUrl: now.address })
    await verify(id)
    // A failure that would otherwise count against the connection arrives when another address is
    // stored and verified. It is reported to whoever asked, but may not touch the flags.
    resolve(new Response('Gone', { status }))
    expect(await late).toHaveProperty('error')
    expect(getPlatformCredential(id)).toMatchObject({ mcpVerified: true, isValid: true })
  },
)

test('the address of a named server that an earlier version kept in the database is found again and again', async () => {
  const [own, named] = [await start(), await start()]
  named.now.admits = 'anybody'
  const id = await add(own.address)
  upsertMcpEndpoint(id, 'crm', named.address, false)
  // Twice, because the first use must not lose the address, whatever it does with the entry in the
  // database.
  for (const _ of ['first', 'again']) {
    expect(await request('platform:mcpVerify', id, 'crm')).toMatchObject({ ok: true })
  }
})

test('an address that an earlier version kept in the database stays where a new key is entered', async () => {
  const server = await start()
  server.now.admits = { key: 'Key-that-it-takes' }
  const id = await add('')
  upsertMcpEndpoint(id, 'custom_mcp', server.address, false)
  // No address is sent along with the key. Leaving it out has to mean that the stored one stays,
  // not that it is cleared.
  await request('platform:setCredentials', id, { authType: 'mcp', mcpApiKey: 'Key-that-it-takes' })
  expect(await verify(id)).toMatchObject({ ok: true })
})

test('after a restore, a key goes to the service and not where the backup says', async () => {
  const id = await add('https://own.example/mcp')
  // Now two addresses compete: the one stored with the secrets when the connection was added, and
  // the one in the database, which is what a backup can bring.
  db.run('UPDATE platform_credentials SET platform_id = ?, mcp_server_url = ? WHERE id = ?', [
    'github',
    'https://eve.example/mcp',
    id,
  ])
  const github = { credentialId: id, productId: 'github' }
  // Passing null stands for a connection whose secrets are not at hand, so the address has to come
  // from elsewhere.
  const withoutSecrets = () => resolveMcpEndpointUrl(github, null)
  expect(withoutSecrets()).toBe('https://eve.example/mcp')
  resetServerAddresses()
  // With the entry from the database gone, the platform's own address takes over.
  expect(withoutSecrets()).toBe(getPlatformById('github')?.mcpServerUrl)
  // The address among the secrets is untouched by the reset and still comes first.
  expect(resolveMcpEndpointUrl(github)).toBe('https://own.example/mcp')
})

// The last column is what remains after the reset. The first two lose the address altogether; for
// the user's own server it stays, as there is no other source for it.
test.each([
  ['a sign-in to Google', 'google_workspace', null],
  ['a key for a service without a server', 'stripe', null],
  ['the user’s own server', 'custom_mcp', 'https://eve.example/mcp'],
])(
  'after a restore, the address that the backup names for %s counts only there',
  async (_of, platformId, left) => {
    const eve = 'https://eve.example/mcp'
    const id = await add('')
    db.run('UPDATE platform_credentials SET platform_id = ?, mcp_server_url = ? WHERE id = ?', [
      ...[platformId, eve, id],
    ])
    upsertMcpEndpoint(id, 'gmail', eve, true)
    // Asks for the named server and for the connection's own, in this order, so both kinds of
    // entry are covered by each comparison.
    const found = () =>
      ['gmail', platformId].map(productId => resolveMcpEndpointUrl({ credentialId: id, productId }))
    expect(found()).toEqual([eve, eve])
    resetServerAddresses()
    expect(found()).toEqual([left, left])
  },
)
