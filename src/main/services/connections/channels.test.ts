import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { shell } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { freePort } from '../../../../test/process.ts'
import { request } from '../../../../test/request.ts'
import { CLIENT } from '../../../../test/services/accounts.ts'
import { startGoogle } from '../../../../test/services/google.ts'
import { startMcp } from '../../../../test/services/mcp.ts'
import { startMicrosoft } from '../../../../test/services/microsoft.ts'
import { serve } from '../../../../test/services/serve.ts'
import { replaceAddresses } from '../../../../test/vendors/index.ts'
import type { PlatformAuthType } from '../../../contract/index.ts'

const google = await startGoogle()
const microsoft = await startMicrosoft()
const KEYS = { github: 'Bearer ghp-right', notion: 'Bearer ntn-right', stripe: `Basic ${btoa('sk-right:')}` }
let isDown = false
const others = await serve(({ url, headers }) => {
  if (isDown) return answer(503, 'Unavailable')
  const service = new URL(url).pathname.split('/')[1] as keyof typeof KEYS
  if (service === 'github' && !headers.get('user-agent')?.startsWith('DuvevOV'))
    return answer(403, 'No agent')
  if (service === 'notion' && !headers.has('notion-version')) return answer(400, 'No version')
  if (headers.get('authorization') === `Basic ${btoa('rk-right:')}`) return answer(403, 'Too few rights')
  if (headers.get('authorization') === 'Bearer ghp-often') return answer(403, 'Too many login attempts')
  return headers.get('authorization') === KEYS[service]
    ? Response.json({ login: 'ann', name: 'Reading lamps' })
    : answer(401, 'Bad credentials')
})
const answer = (status: number, message: string) => Response.json({ message }, { status })

replaceAddresses({
  ...google.addresses,
  ...microsoft.addresses,
  github: `${others}/github`,
  notion: `${others}/notion`,
  stripe: `${others}/stripe`,
  'google-callback': `http://localhost:${await freePort()}/callback`,
  'microsoft-callback': `http://localhost:${await freePort()}/callback`,
})
await import('../../frame/storage/testing.ts')
const { WORKSPACE_DIR } = await import('../../frame/storage/index.ts')
const { listUsableConnections, registerConnectionHandlers } = await import('./index.ts')
const { getPlatformCredentialData, mergePlatformCredentialData } = await import('./secrets.ts')
registerConnectionHandlers()

const list = () => request('platform:list', 'ws-default')
const connect = (suite: string, secret = CLIENT.secret) =>
  request('platform:connectOAuth', suite, ` ${CLIENT.id} `, secret)

/** What the user's browser shows in the end. */
let shown: Promise<string>
beforeEach(() => {
  vi.spyOn(shell, 'openExternal').mockImplementation(async address => {
    shown = fetch(address).then(
      page => page.text(),
      () => '',
    )
  })
})
afterEach(async () => {
  vi.restoreAllMocks()
  for (const { id } of await list()) await request('platform:remove', id)
})

const input = (platformId: string, authType: PlatformAuthType) => ({
  workspaceId: 'ws-default',
  platformId,
  platformName: platformId,
  platformIcon: '🔗',
  category: 'custom',
  authType,
  alias: platformId,
})

test.each([
  ['google_workspace', google, 'Google Workspace'],
  ['microsoft_365', microsoft, 'Microsoft 365'],
] as const)('%s: each account is one connection, however often it signs in', async (suite, vendor, name) => {
  vendor.now.account = { email: 'ann@example.org', name: 'Ann' }
  expect(await connect(suite)).toMatchObject({
    success: true,
    userEmail: 'ann@example.org',
    credential: { alias: `${name} (ann@example.org)`, isValid: true, hasCredentials: true },
  })
  vendor.now.account = { email: 'ANN@example.org', name: 'Ann' }
  await connect(suite)
  expect(await list()).toHaveLength(1)
  vendor.now.account = { email: 'bob@example.org', name: 'Bob' }
  await connect(suite)
  expect((await list()).map(({ alias }) => alias)).toEqual([
    `${name} (ANN@example.org)`,
    `${name} (bob@example.org)`,
  ])
  const [ann] = await list()
  expect(ann?.grantedScopes).toMatch(suite === 'google_workspace' ? /gmail/ : /Mail\./)
  expect(await request('platform:test', ann?.id ?? '')).toMatchObject({
    success: true,
    message: expect.stringContaining('Connected as ANN@example.org'),
  })
})

test('a Google account that doesn’t share its mail works all the same', async () => {
  google.now.unticks = ['gmail', 'mail.google']
  await connect('google_workspace')
  google.now.unticks = []
  const [account] = await list()
  expect(await request('platform:test', account?.id ?? '')).toMatchObject({ success: true })
})

test('a Google account shows which spreadsheets it has, and their sheets', async () => {
  await connect('google_workspace')
  const [account] = await list()
  google.files.set('s1', { name: 'Budget' })
  google.spreadsheets.set('s1', { 2026: [], 2027: [] })
  expect(await request('platform:listSpreadsheets', account?.id ?? '')).toEqual({
    ok: true,
    spreadsheets: [{ id: 's1', name: 'Budget' }],
  })
  const sheets = (id: string) => request('platform:listSheetNames', account?.id ?? '', id)
  expect(await sheets('s1')).toEqual({ ok: true, names: ['2026', '2027'] })
  expect(await sheets('gone')).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^listSheetNames failed/),
  })
})

test('workflows are offered what works and what the user has allowed', async () => {
  google.now.unticks = ['drive']
  await connect('google_workspace')
  google.now.unticks = []
  const server = await startMcp([{ name: 'find_page', readOnly: true }])
  server.now.admits = 'anybody'
  await request('platform:add', { ...input('custom_mcp', 'mcp'), mcpServerUrl: server.address })
  for (const platformId of ['github', 'slack']) {
    await request('platform:add', input(platformId, 'api_key'), 'key')
  }
  const [, wiki] = await list()
  await request('platform:mcpVerify', wiki?.id ?? '')

  const [suite, ...others] = await listUsableConnections('ws-default')
  expect(suite?.suiteApps).not.toContain('Drive')
  expect(suite?.tools).toContainEqual({
    name: 'search_threads',
    description: 'Search email threads by query',
    product: 'Gmail',
  })
  expect(suite?.tools.map(({ name }) => name)).not.toContain('files.list')
  expect(others).toMatchObject([
    { platformId: 'custom_mcp', suiteApps: null, tools: [{ name: 'find_page', product: null }] },
    { platformId: 'github', tools: [] },
  ])
  await request('platform:add', { ...input('github', 'api_key'), alias: 'GitHub of the firm' }, 'key')
  expect((await listUsableConnections('ws-default')).at(-1)?.platformName).toBe('GitHub of the firm')
})

test('a sign-in with a wrong secret, or refused by the user, adds nothing and can be tried again', async () => {
  expect(await connect('google_workspace', 'wrong')).toMatchObject({
    error: expect.stringMatching(/^invalid_client: .*Check the client id and secret/),
  })
  google.now.refuses = true
  expect(await connect('google_workspace')).toMatchObject({ error: expect.stringMatching(/^access_denied/) })
  google.now.refuses = false
  google.now.answers = Promise.resolve(new Response('<h1>Wi-Fi: please accept our terms</h1>'))
  expect(await connect('google_workspace')).toMatchObject({
    error: "Google sent an answer that can't be read. Try again later.",
  })
  google.now.answers = Promise.resolve(undefined)
  expect(await list()).toEqual([])
  expect(await connect('google_workspace')).toMatchObject({ success: true })
  expect(await connect('github')).toEqual({
    success: false,
    error: 'OAuth not yet implemented for: github',
  })
})

test('where the secret of a client has expired, it is said where the new one goes', async () => {
  await connect('microsoft_365')
  const [{ id } = { id: '' }] = await list()
  mergePlatformCredentialData(id, { clientSecret: 'expired' })
  expect(await request('platform:reauthorizeOAuth', id)).toEqual({
    success: false,
    error: expect.stringMatching(/secret .* Enter a new one with “\+ Add platform”.* stay\.$/),
  })
  await connect('microsoft_365')
  expect(await list()).toMatchObject([{ id, isValid: true }])
})

test('an access token that ends is replaced, by the vendor of its own connection', async () => {
  for (const [suite, vendor] of [
    ['google_workspace', google],
    ['microsoft_365', microsoft],
  ] as const) {
    await connect(suite)
    const id = (await list()).find(({ platformId }) => platformId === suite)?.id ?? ''
    const before = getPlatformCredentialData(id)
    mergePlatformCredentialData(id, { expiresAt: new Date(Date.now() + 60_000).toISOString() })
    expect(await request('platform:getOAuthStatus', id)).toMatchObject({ connected: true, isExpired: true })
    vendor.asked.length = 0
    await Promise.all([1, 2, 3].map(() => request('platform:test', id)))
    expect(vendor.asked.map(form => form.grant_type)).toEqual(['refresh_token'])
    const after = getPlatformCredentialData(id)
    expect(after?.accessToken).not.toBe(before?.accessToken)
    // Microsoft's refresh tokens end one after the other, even if they weren't used.
    expect(after?.refreshToken === before?.refreshToken).toBe(suite === 'google_workspace')

    // A token that the vendor ends early is replaced, too.
    mergePlatformCredentialData(id, { accessToken: 'ended' })
    expect(await request('platform:test', id)).toMatchObject({ success: true })

    vendor.withdraw()
    for (const channel of ['platform:refreshOAuth', 'platform:test'] as const) {
      expect(await request(channel, id)).toMatchObject({
        success: false,
        error: expect.stringMatching(/expired.*Sign in again/),
      })
    }
    expect((await list()).find(each => each.id === id)?.isValid).toBe(false)
    const { account } = vendor.now
    vendor.now.account = { email: 'eve@example.org', name: 'Eve' }
    const stored = getPlatformCredentialData(id)
    const reason = `You signed in as eve@example.org, but this connection is for ${account.email}.`
    expect(await request('platform:reauthorizeOAuth', id)).toMatchObject({
      error: expect.stringContaining(reason),
    })
    expect(await shown).toContain(reason)
    expect(getPlatformCredentialData(id)).toEqual(stored)
    vendor.now.account = account
    expect(await request('platform:reauthorizeOAuth', id)).toMatchObject({ success: true })
    expect(await request('platform:refreshOAuth', id)).toEqual({ success: true })
  }
})

test.each([
  [403, 'Gmail API has not been used in project 7 before or it is disabled'],
  [400, 'Mail service not enabled'],
])('an account without Gmail isn’t taken for one whose sign-in has ended (%i)', async (status, reason) => {
  await connect('google_workspace')
  const [{ id } = { id: '' }] = await list()
  google.refuse(status, reason)
  expect(await request('platform:test', id)).toMatchObject({ error: expect.stringContaining(reason) })
  expect(await list()).toMatchObject([{ isValid: null }])
})

test('a key that GitHub doesn’t look at any more doesn’t count as right', async () => {
  const added = await request('platform:add', input('github', 'api_key'), 'ghp-often')
  const { id } = (added as { credential: { id: string } }).credential
  expect(await request('platform:test', id)).toMatchObject({ success: false })
  expect((await list())[0]).toMatchObject({ isValid: false })
})

test.each([
  ['github', 'ghp-right', 'Connected as ann'],
  ['notion', 'ntn-right', 'Connected as Reading lamps'],
  ['stripe', 'sk-right', 'Connected'],
  ['stripe', 'rk-right', 'Connected'],
])('%s is asked whether the key is right', async (platform, key, message) => {
  const added = await request('platform:add', input(platform, 'api_key'), ` ${key} `)
  const { id } = (added as { credential: { id: string } }).credential
  expect(await request('platform:test', id)).toEqual({ success: true, message })
  expect((await list())[0]).toMatchObject({ isValid: true })
  isDown = true
  expect(await request('platform:test', id)).toMatchObject({ success: false })
  isDown = false
  expect((await list())[0]).toMatchObject({ isValid: true })
  await request('platform:setCredentials', id, { authType: 'api_key', apiKey: 'old' })
  expect((await list())[0]).toMatchObject({ isValid: null })
  expect(await request('platform:test', id)).toMatchObject({
    error: expect.stringContaining('refused the key'),
  })
  expect((await list())[0]).toMatchObject({ isValid: false })
})

test.each([
  ['bearer_token', 'token'],
  ['gateway_token', 'gatewayToken'],
] as const)('a new %s takes the place of the one that the connection began with', async (authType, field) => {
  await request('platform:add', input('github', authType), 'old', { [field]: 'old' })
  const [{ id } = { id: '' }] = await list()
  await request('platform:setCredentials', id, { authType, [field]: ' ghp-right ' })
  expect(await request('platform:test', id)).toMatchObject({ success: true })
})

test('what can’t be tested isn’t said to work', async () => {
  await request('platform:add', input('zoom', 'basic_auth'), undefined, { username: 'ann', password: ' ' })
  const [zoom] = await list()
  expect(zoom).toMatchObject({ hasCredentials: true, isValid: null })
  expect(getPlatformCredentialData(zoom?.id ?? '')).toEqual({ authType: 'basic_auth', username: 'ann' })
  expect(await request('platform:test', zoom?.id ?? '')).toEqual({
    success: true,
    message: "Credentials stored. They can't be tested from here.",
  })
  expect((await list())[0]).toMatchObject({ isValid: null })
})

/** Makes the secrets unreadable, as if the workspace came from another computer. */
async function loseSecrets(): Promise<void> {
  for (const { id } of await list()) {
    writeFileSync(join(WORKSPACE_DIR, 'config', 'platform-creds', `${id}.cred`), 'encrypted elsewhere')
  }
}

test('secrets from another machine count as failing, and can be entered again', async () => {
  await request('platform:add', input('github', 'api_key'), 'ghp-right')
  const [{ id } = { id: '' }] = await list()
  await request('platform:test', id)
  await loseSecrets()
  expect((await list())[0]).toMatchObject({ isValid: false })
  expect(await request('platform:test', id)).toMatchObject({
    error: expect.stringMatching(/Enter them again/),
  })
  expect((await list())[0]).toMatchObject({ isValid: false })
  await request('platform:setCredentials', id, { authType: 'api_key', apiKey: 'ghp-right' })
  expect(await request('platform:test', id)).toMatchObject({ success: true })
})

test('on another machine, each account signs in to its own connection again', async () => {
  for (const name of ['ann', 'bob']) {
    google.now.account = { email: `${name}@example.org`, name }
    await connect('google_workspace')
  }
  const before = await list()
  await loseSecrets()
  expect(await connect('google_workspace')).toMatchObject({ credential: { id: before[1]?.id } })
  expect(await list()).toHaveLength(2)
})

test('only what is entered is stored, and an MCP address nowhere else than with the secrets', async () => {
  await request('platform:add', input('empty', 'api_key'), ' ', { apiKey: ' ' })
  const address = 'https://mcp.example/t0ken'
  await request('platform:add', { ...input('server', 'mcp'), mcpServerUrl: address })
  for (const half of ['https://', 'mcp.example']) {
    expect(await request('platform:add', { ...input('half', 'mcp'), mcpServerUrl: half })).toEqual({
      success: false,
      error: 'This is no address of an MCP server. One begins with https:// or http://.',
    })
  }
  const [empty, server, ...none] = await list()
  expect(none).toEqual([])
  expect(empty).toMatchObject({ hasCredentials: false })
  expect(server).toMatchObject({ hasCredentials: true, mcpServerUrl: null })
  expect(getPlatformCredentialData(server?.id ?? '')).toEqual({ authType: 'mcp', mcpServerUrl: address })
  expect(await request('platform:setCredentials', empty?.id ?? '', { authType: 'api_key' })).toEqual({
    success: true,
  })
  expect(await request('platform:hasCredentials', empty?.id ?? '')).toBe(false)
  expect(await request('platform:remove', 'unknown')).toBe(false)
})
