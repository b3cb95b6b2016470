import '../../frame/storage/testing.ts'

import { expect, test } from 'vitest'
import { type AccountCandidate, accountAlias, chooseCredentialForAccount } from './accounts.ts'
import {
  addPlatformCredential,
  getPlatformCredential,
  listNamedConnections,
  markCredentialsStored,
  removePlatformCredential,
  updateMcpVerified,
  updatePlatformValidity,
} from './credentials.ts'
import { getMcpEndpointsForCredential, setMcpTierConfirmed, upsertMcpEndpoint } from './endpoints.ts'
import { isSecretAddress } from './secretAddress.ts'

const add = () =>
  addPlatformCredential({
    workspaceId: 'ws-default',
    platformId: 'notion',
    platformName: 'Notion',
    platformIcon: '📓',
    category: 'productivity',
    authType: 'mcp',
    alias: 'Notion',
  })

test('an account tells what is known of its secrets and of its last test', () => {
  const { id, ...fresh } = add()
  expect(fresh).toMatchObject({
    hasCredentials: false,
    isValid: null,
    mcpVerified: false,
    lastTestedAt: null,
    mcpServerUrl: null,
  })
  updatePlatformValidity(id, false)
  expect(getPlatformCredential(id)).toMatchObject({ isValid: false, lastTestedAt: expect.any(String) })
  markCredentialsStored(id)
  expect(getPlatformCredential(id)).toMatchObject({ hasCredentials: true, isValid: null })
  updateMcpVerified(id, true)
  expect(getPlatformCredential(id)).toMatchObject({ mcpVerified: true, mcpVerifiedAt: expect.any(String) })
  updateMcpVerified(id, false)
  expect(getPlatformCredential(id)).toMatchObject({ mcpVerified: false, mcpVerifiedAt: null })
})

test('the chief can name each of several accounts', () => {
  const input = { platformName: 'x', platformIcon: '🔗', category: 'custom', authType: 'api_key' } as const
  for (const [platformId, alias] of [
    ['github', 'GitHub'],
    ['zoom', 'Zoom of Ann'],
    ['zoom', 'Zoom of Bob'],
    ['custom_platform', 'Our CRM'],
  ] as const) {
    addPlatformCredential({ ...input, workspaceId: 'ws-default', platformId, alias })
  }
  const names = listNamedConnections('ws-default').map(({ name }) => name)
  expect(names.slice(-4)).toEqual(['github', 'Zoom of Ann', 'Zoom of Bob', 'Our CRM'])
})

test('a failed check of an endpoint keeps what the last passed one found', () => {
  const { id } = add()
  const passed = upsertMcpEndpoint(id, 'mail', 'https://mcp.example/a', true, 12)
  expect(passed).toMatchObject({ mcpVerified: true, toolCount: 12, mcpTierConfirmed: 'unknown' })
  setMcpTierConfirmed(id, 'mail', 'rest_only')
  const failed = upsertMcpEndpoint(id, 'mail', 'https://mcp.example/b', false)
  expect(failed).toEqual({
    ...passed,
    mcpServerUrl: 'https://mcp.example/b',
    mcpVerified: false,
    mcpTierConfirmed: 'rest_only',
  })
  expect(getMcpEndpointsForCredential(id)).toEqual([failed])
  expect(removePlatformCredential(id)).toBe(true)
  expect(getMcpEndpointsForCredential(id)).toEqual([])
})

const TOKEN = 'aB3_-'.repeat(5)

test.each([
  ['https://mcp.example/v1/mcp', false],
  [`https://mcp.example/${'x'.repeat(23)}/mcp`, false],
  [`https://mcp.example:8443/u/${TOKEN}/mcp?x=1`, true],
  [`https://mcp.example/mcp?key=aB3/${TOKEN.slice(4)}%2F+==`, true],
  [`https://mcp.example/${TOKEN}==`, true],
  ['https://mcp.example/u/eyJhbGciOiJub25lIn0.eyJzdWIiOiJhIn0.c2ln/mcp', true],
  ['https://mcp.example/com.example.customer.service/mcp', false],
  ['https://ada:secret@mcp.example/mcp', true],
])('the address %s carries a secret: %s', (address, isSecret) => {
  expect(isSecretAddress(new URL(address))).toBe(isSecret)
})

const account = (id: string, userEmail?: string, platformId = 'google'): AccountCandidate => ({
  id,
  platformId,
  userEmail,
})

test.each<[string, AccountCandidate[], string | undefined, string | undefined]>([
  ['the same address, however written', [account('1'), account('2', ' Ada@X.org ')], 'ada@x.org', '2'],
  ['the only one without an address', [account('1', 'bob@x.org'), account('2', ' ')], 'ada@x.org', '2'],
  ['none of several without one', [account('1'), account('2')], 'ada@x.org', undefined],
  ['none of another platform', [account('1', 'ada@x.org', 'other')], 'ada@x.org', undefined],
  ['none for an unknown address', [account('1', 'ada@x.org')], undefined, undefined],
])('a sign-in takes over %s', (_, candidates, email, id) => {
  const choice = id ? { action: 'reuse', id } : { action: 'create' }
  expect(chooseCredentialForAccount(candidates, 'google', email)).toEqual(choice)
})

test('an account is named after its address', () => {
  expect(accountAlias('Google', ' ada@x.org ')).toBe('Google (ada@x.org)')
  expect(accountAlias('Google', ' ')).toBe('Google')
})
