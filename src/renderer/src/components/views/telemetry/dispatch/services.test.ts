/*
 * Checks `sendToService` against a stubbed `window.tavik`: with no agent chosen and the router
 * picking an account that nobody may use, the answer is a refusal that names it.
 */
import { expect, test } from 'vitest'
import type { Agent } from '../../../../../../contract/index.ts'
import { EMPTY } from './order.ts'
import { sendToService } from './services.ts'

test('a server of one’s own that no agent may use is named, though agents may use another one', async () => {
  const [warehouse, books] = ['Warehouse', 'Bookkeeping'].map(alias => ({
    id: alias,
    platformId: 'custom_mcp',
    alias,
    hasCredentials: true,
  }))
  // With an empty catalogue no account counts as a suite, so each becomes one service under its
  // alias.
  const platforms = { list: async () => [warehouse, books], catalog: async () => [] }
  // Takes the last one, which is the one that was meant.
  const routeTask = async ({
    connectedPlatforms,
  }: {
    connectedPlatforms: { id: string; platformId: string }[]
  }) => {
    const { id, platformId } = connectedPlatforms.at(-1) ?? { id: '', platformId: '' }
    // Only the method `ai` leads to a refusal here; with another one `sendToService` would return
    // null.
    return { route: 'platform', method: 'ai', platformId, platformCredentialId: id }
  }
  Object.assign(window, { tavik: { platforms, trackB: { routeTask } } })
  const webPlatformPermissions = [{ credentialId: 'Warehouse', accessLevel: 'read' }]
  const mira = { id: 'mira', name: 'Mira', privilegedRoles: [], webPlatformPermissions } as unknown as Agent
  const order = { ...EMPTY.own, text: 'Which invoices are open in Bookkeeping?' }
  expect(await sendToService(order, mira, [mira], null)).toMatchObject({
    ok: false,
    error: expect.stringMatching(/^This needs Bookkeeping, and no agent has access/),
  })
})
