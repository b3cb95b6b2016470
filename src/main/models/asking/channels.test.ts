/*
 * Drives the provider requests end to end: adding, changing, testing, cancelling and removing
 * providers against test vendors that answer on this computer. Each test speaks to the handlers by
 * channel name through `request`, then looks behind them at the stored records, keys, events and
 * at what the vendors were asked. The vendors' `accept` and `on` decide beforehand which keys and
 * paths get which answer, so they come before the request that they are meant for. The tables are
 * shared and emptied before each test, since many checks compare whole lists.
 */
import { vendors } from '../../../../test/outside.ts'
import '../../frame/storage/testing.ts'

import { readdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import { safeStorage } from 'electron'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import type { NewProviderInput, ProviderType } from '../../../contract/index.ts'
import { listEvents } from '../../frame/events/index.ts'
import { appLogPath, db, installMainConsoleTee } from '../../frame/storage/index.ts'
import { getApiKey } from '../keys/index.ts'
import { addProvider, listProviders } from '../providers/index.ts'
import { providerRegistry, registerProviderHandlers } from './index.ts'

registerProviderHandlers()

/**
 * Spread into most inputs below. It has no `baseUrl`, so the vendor's own address is used, and its
 * type "cloud" is only what the caller claims.
 */
const openai: NewProviderInput = {
  vendor: 'openai',
  name: 'Mine',
  type: 'cloud',
  defaultModel: 'gpt-4o',
  enabled: true,
}

// Exact lists and counts, such as `toHaveLength(1)`, hold only if no provider or event is left
// from the test before.
beforeEach(() => db.exec('DELETE FROM provider_configs; DELETE FROM app_events'))
// A spy on `fetch` or `safeStorage` that outlived its test would redirect requests or block the
// storing of keys in the next one.
afterEach(() => vi.restoreAllMocks())

test('a provider lives from its first key to its removal, and its key is nowhere to be read', async () => {
  // Comes before the first key is used, so that a key printed to the console would also end up in
  // what `readHome` searches.
  installMainConsoleTee(appLogPath)
  const keys = ['sk-wrong-8d1f', 'sk-right-77ab'] as const
  vendors.openai.accept(keys[1])

  // The vendor will refuse this key, yet adding succeeds: the refusal only shows in the test of
  // the provider. A later `provider:setKey` is stricter and rejects a refused key at once.
  const provider = await request('provider:add', openai, ` ${keys[0]}\n`)
  const { id } = provider
  expect(provider.baseUrl).toBe(vendors.openai.baseUrl)
  expect(await request('provider:hasKey', id)).toBe(true)
  expect(await request('provider:test', id)).toEqual({
    available: false,
    error: expect.stringMatching(/refused the key/),
    reason: 'key',
  })

  expect(await request('provider:setKey', id, keys[1])).toBe(true)
  expect(await request('provider:test', id)).toEqual({ available: true })
  expect(await request('provider:listModels', id)).toMatchObject([{ id: 'gpt-4o' }, { id: 'gpt-6-luna' }])
  await expect(request('provider:setKey', id, ' ')).rejects.toThrow('Key is empty')
  await expect(request('provider:setKey', id, keys[0])).rejects.toThrow(/refused the key.* former one stays/)
  // The refused key has replaced nothing: the provider still works with the second one.
  expect(await request('provider:test', id)).toEqual({ available: true })

  // Nothing listens on port 1, so the reason is "unreachable" and not "key". The address is stored
  // all the same, as no new key comes with it.
  await request('provider:update', id, { baseUrl: 'http://127.0.0.1:1/v1' })
  expect(await request('provider:test', id)).toEqual({
    available: false,
    error: expect.stringMatching(/can't be reached/),
    reason: 'unreachable',
  })

  // Copies what is committed from the write-ahead log into the database file without waiting for
  // other connections, so that the search covers the database itself.
  db.exec('PRAGMA wal_checkpoint(PASSIVE)')
  const files = readHome()
  // Proves that the search reads what the application stored. Without it, the next check would
  // also pass on an empty text.
  expect(files).toContain('"providerId"')
  for (const key of keys) expect(files).not.toContain(key)

  expect(await request('provider:remove', id)).toBe(true)
  expect(await request('provider:hasKey', id)).toBe(false)
  expect(await request('provider:remove', id)).toBe(false)
  expect(await request('provider:test', id)).toEqual({
    available: false,
    error: 'Provider not loaded in registry',
  })
  expect(await request('provider:listModels', id)).toEqual([])
  // The newest comes first. The second removal, the refused keys and the changes of key and
  // address have added no event here.
  expect(listEvents('ws-default').map(({ type, payload }) => ({ type, payload }))).toEqual([
    { type: 'ProviderRemoved', payload: { providerId: id, name: 'Mine' } },
    { type: 'ProviderAdded', payload: { providerId: id, vendor: 'openai', name: 'Mine' } },
  ])
})

test('an address and its key are stored together or not at all, and a former key never goes to the new server', async () => {
  const { custom, openai: other } = vendors
  const own = { ...openai, vendor: 'custom', defaultModel: '', baseUrl: custom.baseUrl } as const
  const { id } = await request('provider:add', own, 'sk-former')
  other.accept('sk-new')
  // Forgets what was asked earlier, so that the search for the former key at the end covers just
  // the requests of this move.
  other.asked.length = 0
  const move = (key: string) => request('provider:update', id, { baseUrl: other.baseUrl }, key)
  await expect(move('sk-mistyped')).rejects.toThrow(/refused the key.* The former address and key stay\.$/)
  // Both halves are compared together: a new address with the former key would send that key to
  // the wrong server.
  expect([listProviders()[0]?.baseUrl, getApiKey(id)]).toEqual([custom.baseUrl, 'sk-former'])
  expect(await move('sk-new')).toMatchObject({ baseUrl: other.baseUrl })
  expect(getApiKey(id)).toBe('sk-new')
  expect(JSON.stringify(other.asked)).not.toContain('sk-former')
})

test.each(['https://%s/v1', 'https://%s'])(
  'a key stays with the server that has worked with it, and goes along where only the address was mistyped: %j',
  async typed => {
    // Kept before the spy replaces it; the mock would otherwise call itself without end.
    const send = fetch
    const toldTo = new Set<string>()
    vi.spyOn(globalThis, 'fetch').mockImplementation((asked, init) => {
      const { host, pathname } = new URL(asked instanceof Request ? asked.url : asked)
      toldTo.add(host)
      // Hosts ending in right.example are led to the test vendor, whose address already ends in
      // /v1: "/v1/models" becomes its address plus "/models". The others are asked as they stand,
      // and names under .example lead to no server.
      return send(
        host.endsWith('right.example') ? `${vendors.custom.baseUrl}${pathname.replace(/^\/v1/, '')}` : asked,
        init,
      )
    })
    const at = (host: string) => ({ baseUrl: typed.replace('%s', host) })
    const own = { ...openai, vendor: 'custom', defaultModel: '', ...at('mistyped.example') } as const
    const { id } = await request('provider:add', own, 'sk-first')
    const move = (host: string, key?: string) => request('provider:update', id, at(host), key)
    // The mistyped host has never answered, so the key isn't bound to it and may go along. After
    // this move it has worked with right.example, and the next move without a key is refused.
    await move('right.example')
    await expect(move('other.example')).rejects.toThrow(
      'The stored key is for right.example. Enter the one for other.example, too.',
    )
    // A server nearby, such as a proxy, may have it for a while.
    await request('provider:update', id, { baseUrl: vendors.custom.baseUrl })
    await request('provider:test', id)
    await move('right.example')
    // A set keeps the order of first contact. That other.example is missing shows that the refused
    // move sent it nothing.
    expect([...toldTo]).toEqual(['mistyped.example', 'right.example'])
    expect(listProviders()).toMatchObject([at('right.example')])
    expect(await move('also.right.example', 'sk-second')).toMatchObject(at('also.right.example'))
    // The second key now belongs to the newer host, so even the way back to the former one needs a
    // key.
    await expect(move('right.example')).rejects.toThrow('is for also.right.example.')
  },
)

test('what the user cancels while a vendor tries it isn’t kept', async () => {
  const { promise: silence, resolve: end } = Promise.withResolvers<void>()
  const { id } = await request('provider:add', openai, 'sk-1')
  // Holds back the list of models until `end` is called, so that both requests are still waiting
  // when they are cancelled.
  vendors.qwen.on('/models', () => silence.then(() => Response.json({ data: [{ id: 'big' }] })))
  const { baseUrl } = vendors.qwen
  const added = request('provider:add', { ...openai, vendor: 'custom', defaultModel: 'big', baseUrl }, 'sk-2')
  const changed = request('provider:update', id, { baseUrl }, 'sk-3')
  // Both are watched before they are cancelled, so neither rejection goes unhandled.
  const outcomes = Promise.allSettled([added, changed])
  // The provider being added has no id yet, so it is called off without one; the change is called
  // off by its id.
  await request('provider:callOff')
  await request('provider:callOff', id)
  expect(await outcomes).toMatchObject(Array(2).fill({ status: 'rejected' }))
  // The vendor answers only now. The checks that follow show that a late answer doesn't store
  // anything either.
  end()
  await added.catch(() => {})
  expect(listProviders()).toMatchObject([{ id, baseUrl: vendors.openai.baseUrl }])
  expect(getApiKey(id)).toBe('sk-1')
})

test('an address is completed where the server answers then, and otherwise named', async () => {
  const custom = { ...openai, vendor: 'custom', defaultModel: '' } as const
  const whole = vendors.custom.baseUrl
  const typed = whole.replace('http://', '').replace(/\/v1$/, '/')
  const { id, baseUrl } = await request('provider:add', { ...custom, baseUrl: typed }, 'sk-right')
  expect(baseUrl).toBe(whole)
  expect(await request('provider:update', id, { baseUrl: typed })).toMatchObject({ baseUrl: whole })

  const wrong = whole.replace('/custom/', '/nobody/')
  await request('provider:update', id, { baseUrl: wrong })
  const { error } = await request('provider:test', id)
  expect(error).toMatch(/ at http:.*\/nobody\/v1 answered 404\. Check the address/)
})

test('a new key goes to the provider that has refused its own, and no twin comes after it', async () => {
  vendors.openai.accept('sk-right')
  const first = await request('provider:add', openai, 'sk-wrong')
  expect(await request('provider:test', first.id)).toMatchObject({ available: false })
  // The refusal is remembered from the test just before. It is what lets the next addition take
  // over this record instead of making a second one.
  expect(await request('provider:list')).toMatchObject([{ refusal: { fault: 'key' } }])
  const second = await request('provider:add', { ...openai, defaultModel: 'gpt-6-luna' }, 'sk-right')
  expect(second).toMatchObject({ id: first.id, defaultModel: 'gpt-6-luna' })
  expect(await request('provider:test', first.id)).toEqual({ available: true })
  expect((await request('provider:list')).map(({ id, refusal }) => [id, refusal])).toEqual([
    [first.id, undefined],
  ])
  // The first provider now works, so the same input again makes a provider of its own.
  await request('provider:add', openai, 'sk-right')
  expect(listProviders()).toHaveLength(2)
})

test('a key that can’t be encrypted is not stored, and the provider waits for it', async () => {
  vi.spyOn(safeStorage, 'isEncryptionAvailable').mockReturnValue(false)
  await expect(request('provider:add', openai, 'sk-1')).rejects.toThrow(/OS encryption unavailable/)
  // The record stays although the request failed, but it is neither in the registry nor reported
  // as added. Later attempts fill this same record, hence one provider with the first id at the
  // end.
  const [provider] = listProviders()
  expect(provider && providerRegistry.get(provider.id)).toBeUndefined()
  expect(listEvents('ws-default')).toEqual([])

  await expect(request('provider:add', openai, 'sk-2')).rejects.toThrow(/OS encryption unavailable/)
  vi.restoreAllMocks()
  expect(await request('provider:add', openai, 'sk-3')).toMatchObject({ id: provider?.id })
  expect(listProviders()).toHaveLength(1)
  expect(getApiKey(provider?.id ?? '')).toBe('sk-3')
})

test('the usage of each provider is read where its vendor tells it', async () => {
  // Summed over both entries below: 3 + 4 = 7 requests and 100 + 100 + 20 = 220 tokens. The first
  // has no generated tokens, which counts as zero.
  const entry = { n_requests: 3, n_context_tokens_total: 100 }
  vendors.openai.accept('sk-1')
  vendors.openai.on('/usage', ({ headers }) =>
    headers.authorization === 'Bearer sk-1'
      ? Response.json({ data: [entry, { ...entry, n_requests: 4, n_generated_tokens_total: 20 }] })
      : Response.json({ error: { message: 'Unknown key.' } }, { status: 401 }),
  )
  const add = (vendor: NewProviderInput['vendor'], key?: string, type: ProviderType = 'cloud') =>
    request('provider:add', { ...openai, vendor, name: vendor, type, defaultModel: '' }, key)
  await add('openai', 'sk-1')
  await add('openai', 'sk-2')
  await add('openai')
  await add('openrouter', 'or-1')
  await add('anthropic', 'an-1')
  await add('lmstudio', '', 'local')

  // In the order in which they were added. One provider's failure stays in its own entry and
  // doesn't spoil the others.
  expect(await request('dashboard:getUsage')).toMatchObject([
    { status: 'live', requestsToday: 7, tokensToday: 220 },
    { status: 'error', error: expect.stringMatching(/^OpenAI answered 401: Unknown key/) },
    { status: 'error', error: 'No API key' },
    { status: 'live', creditsUsed: 4, creditsRemaining: 6, currency: 'USD' },
    { providerName: 'anthropic', status: 'console' },
    { vendor: 'lmstudio', status: 'local' },
  ])
  // The day is that of UTC, not of the local time zone.
  const today = new Date().toISOString().slice(0, 10)
  expect(vendors.openai.asked.at(-1)?.path).toMatch(new RegExp(`/v1/usage\\?date=${today}$`))
})

test('a default model that the vendor doesn’t have is refused, when added and later', async () => {
  vendors.openai.accept('sk-1')
  const add = (defaultModel: string) => request('provider:add', { ...openai, defaultModel }, 'sk-1')
  await expect(add('gpt-4oo')).rejects.toThrow(
    /OpenAI has no model named gpt-4oo that can chat\. It has gpt-4o, gpt-6-luna/,
  )
  expect(listProviders()).toEqual([])

  const { id } = await add('')
  const choose = (model: string) => request('providers:setDefaultModel', { providerId: id, model })
  // Here a refusal comes back as a result and doesn't reject. "gpt-6" is only the beginning of a
  // model's name, which isn't enough.
  expect(await choose('gpt-6')).toMatchObject({ ok: false, error: expect.stringMatching(/has no model/) })
  expect(await choose('gpt-6-luna')).toEqual({ ok: true })
  expect(listProviders()).toMatchObject([{ defaultModel: 'gpt-6-luna' }])
})

test('a model that can’t chat is no default', async () => {
  const { baseUrl } = vendors.ollama
  const ollama = { ...openai, vendor: 'ollama', type: 'local', name: 'Ollama', baseUrl } as const
  await expect(
    request('provider:add', { ...ollama, defaultModel: 'nomic-embed-text:latest' }),
  ).rejects.toThrow(
    'Ollama has no model named nomic-embed-text:latest that can chat. It has llama3.2:latest, for example.',
  )
  // The key is accepted, so the rejection can only be about the model.
  vendors.openai.accept('sk-1')
  await expect(
    request('provider:add', { ...openai, defaultModel: 'text-embedding-3-small' }, 'sk-1'),
  ).rejects.toThrow('that can chat')
})

test('a server of the user’s own on this computer is local and needs no key', async () => {
  const own = { ...openai, vendor: 'custom', defaultModel: '', baseUrl: vendors.custom.baseUrl } as const
  const { id, type } = await request('provider:add', own)
  // The input said "cloud": the address decides, and changes the type again when it moves
  // elsewhere.
  expect(type).toBe('local')
  expect(await request('provider:test', id)).toEqual({ available: true })
  expect(await request('provider:update', id, { baseUrl: 'https://models.example.com/v1' })).toMatchObject({
    type: 'cloud',
  })
})

/** All that the application has written so far, in one text. */
function readHome(): string {
  // Databases are binary. Latin-1 turns each byte into one character, so a key in plain ASCII
  // would be found in any file.
  return readdirSync(homedir(), { recursive: true, withFileTypes: true })
    .filter(entry => entry.isFile())
    .map(entry => readFileSync(join(entry.parentPath, entry.name), 'latin1'))
    .join('\n')
}

test('in a workspace from elsewhere, models are still asked in the user’s own network, and nowhere else', () => {
  const local = { vendor: 'ollama', name: 'Mine', type: 'local', defaultModel: '', enabled: true } as const
  const near = 'http://192.168.1.7:11434'
  const home = 'http://nas.fritz.box:11434'
  // The last one only begins like a private address; it is a host name under eve.example. It alone
  // is replaced by the vendor's usual address.
  for (const baseUrl of [near, home, 'http://192.168.1.7.eve.example']) addProvider({ ...local, baseUrl })
  providerRegistry.resetAddresses()
  expect(listProviders().map(({ baseUrl }) => baseUrl)).toEqual([near, home, vendors.addresses.ollama])
})
