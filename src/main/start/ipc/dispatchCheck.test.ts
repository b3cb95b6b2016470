/*
 * Asks the channel about one agent after another state has been reached: an unknown id, a known
 * agent without a provider, and the same agent once a provider is registered. The steps build on
 * each other, so the provider has to come after the second expectation.
 */
import '../../frame/storage/testing.ts'

import { expect, test } from 'vitest'
import { request } from '../../../../test/request.ts'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { providerRegistry } from '../../models/asking/index.ts'
import { addProvider } from '../../models/providers/index.ts'
import { createAgent } from '../../records/agents/index.ts'
import { registerDispatchCheckHandler } from './dispatchCheck.ts'

test('says which provider an agent would work with, or what is missing', async () => {
  registerDispatchCheckHandler()
  const { id } = createAgent({
    workspaceId: DEFAULT_WS_ID,
    name: 'Ada',
    icon: '',
    color: '',
    systemPrompt: 'Be Ada.',
  })
  const check = (agentId: string) => request('system:testDispatch', agentId)
  expect(await check('nobody')).toEqual({ ok: false, error: 'Agent nobody not found' })
  expect(await check(id)).toEqual({ ok: false, error: expect.stringMatching(/^No model provider is ready/) })

  const config = { vendor: 'ollama', name: 'Mine', type: 'local', defaultModel: '', enabled: true } as const
  const adapter = providerRegistry.buildAdapter(addProvider(config))
  providerRegistry.register(adapter)
  // The prompt is far shorter than the 80 characters that are kept, and still gets the ellipsis:
  // 'Be Ada.' is answered as 'Be Ada.…'.
  expect(await check(id)).toEqual({
    ok: true,
    agentName: 'Ada',
    agentStatus: 'idle',
    systemPrompt: 'Be Ada.…',
    providerName: adapter.name,
    providerVendor: 'ollama',
    allowedTools: [],
  })
})
