import type { NewProviderInput, ProviderConfig, ProviderPatch } from '../../../contract/index.ts'
import { wholeAddress } from '../../../contract/providers.ts'
import { VENDORS } from '../../../contract/vendors.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { addEvent } from '../../frame/events/index.ts'
import { isNear } from '../../frame/http/index.ts'
import { handle, handleOk, handleOr } from '../../frame/messages/index.ts'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { onAgentChanged } from '../../records/agents/index.ts'
import {
  callOffEntry,
  deleteApiKey,
  getApiKey,
  hasApiKey,
  hasUsableKey,
  keyProtection,
  setApiKey,
  unlessCalledOff,
} from '../keys/index.ts'
import {
  addProvider,
  forgetHostOfKey,
  forgetRefusal,
  getProvider,
  hostOfKey,
  listProviders,
  refusalOfProvider,
  removeProvider,
  reorderProviders,
  updateProvider,
} from '../providers/index.ts'
import { getKnownModels, PROVIDER_BASE_URLS, type ProviderAdapter } from './adapters/index.ts'
import { providerRegistry } from './registry.ts'
import { fetchAllUsage } from './usage.ts'
import { leaveGone, tryAgain } from './waiting.ts'

/** A change of a provider's record is one of its adapter, too, so both are made here. */
export function registerProviderHandlers(): void {
  onAgentChanged(leaveGone)
  handle('provider:add', add)
  handle('provider:remove', remove)
  handle('provider:list', () =>
    listProviders().map(each => ({ ...each, refusal: refusalOfProvider(each.id) })),
  )
  handle('provider:update', update)
  handle('provider:callOff', callOffEntry)
  handle('provider:setKey', setKey)
  handle('provider:keyProtection', keyProtection)
  handle('provider:hasKey', hasUsableKey)
  handleOr(
    'provider:test',
    error => ({ available: false, error }),
    id => providerRegistry.get(id)?.probe() ?? { available: false, error: 'Provider not loaded in registry' },
  )
  handleOr(
    'provider:listModels',
    () => [],
    id => providerRegistry.get(id)?.listModels() ?? [],
  )
  handleOk('provider:reorder', reorderProviders)
  handleOk('providers:setDefaultModel', async ({ providerId, model }) => {
    await update(providerId, { defaultModel: model })
  })
  handleOr(
    'dashboard:getUsage',
    () => [],
    () => fetchAllUsage(listProviders().map(provider => ({ ...provider, apiKey: getApiKey(provider.id) }))),
  )
}

/** A key that can't be stored leaves the provider without one: it can be entered later. */
async function add(input: NewProviderInput, apiKey?: string): Promise<ProviderConfig> {
  const key = apiKey?.trim()
  const config = await unlessCalledOff('', async () => {
    const baseUrl =
      (await ownAddress({ ...input, id: '', baseUrl: input.baseUrl ?? null }, key)) ||
      PROVIDER_BASE_URLS[input.vendor] ||
      null
    await requireModel(providerRegistry.buildAdapter({ ...input, baseUrl, id: '' }, key), input.defaultModel)
    return { ...input, baseUrl }
  })
  const locked = key && listProviders().find(each => isSamePlace(each, config) && wantsKey(each, key))
  if (locked) return unlocked(locked, key, config.defaultModel)
  const provider = addProvider(config)
  if (key) setApiKey(provider.id, key)
  providerRegistry.register(providerRegistry.buildAdapter(provider))
  const { id: providerId, vendor, name } = provider
  addEvent({ workspaceId: DEFAULT_WS_ID, type: 'ProviderAdded', payload: { providerId, vendor, name } })
  return provider
}

const isSamePlace = (a: ProviderConfig, b: Pick<ProviderConfig, 'vendor' | 'baseUrl'>): boolean =>
  a.vendor === b.vendor && (a.baseUrl || PROVIDER_BASE_URLS[a.vendor] || null) === b.baseUrl

/**
 * Whether the entered key is for this provider: it has none that works, or its account had no credit and the same key
 * is entered once more.
 */
function wantsKey({ id }: ProviderConfig, key: string): boolean {
  const refusal = refusalOfProvider(id)
  if (refusal?.fault === 'credit') return getApiKey(id) === key
  return refusal !== undefined || !hasUsableKey(id)
}

/**
 * Gives the new key to a provider that is there already. A second one for the same place would come after it in the
 * order, and never be asked.
 */
function unlocked(provider: ProviderConfig, key: string, defaultModel: string): ProviderConfig {
  storeKey(provider.id, key)
  const changes = { enabled: true, ...(defaultModel && { defaultModel }) }
  return reloaded(updateProvider(provider.id, changes)) ?? provider
}

/** With a new key, that one alone is tried at a new address, and all is stored together. */
async function update(id: string, patch: ProviderPatch, apiKey?: string): Promise<ProviderConfig | null> {
  const provider = getProvider(id)
  if (!provider) return null
  const key = apiKey?.trim() || undefined
  const changes = await unlessCalledOff(id, async () => {
    if (patch.baseUrl && !key) await requireKeyFor(patch.baseUrl, provider)
    const baseUrl = patch.baseUrl
      ? await ownAddress({ ...provider, baseUrl: patch.baseUrl }, key)
      : provider.baseUrl
    const adapter = providerRegistry.buildAdapter({ ...provider, baseUrl }, key)
    if (key) await requireAccepted(adapter, patch.baseUrl ? BOTH_STAY : FORMER_STAYS)
    if (patch.defaultModel) await requireModel(adapter, patch.defaultModel)
    return patch.baseUrl ? { ...patch, baseUrl } : patch
  })
  if (key && getProvider(id)) storeKey(id, key)
  return reloaded(updateProvider(id, changes))
}

/**
 * Fails if the stored key has worked with another server, which alone may get it. Whoever had only mistyped the address
 * needn't enter it again.
 */
async function requireKeyFor(baseUrl: string, provider: ProviderConfig): Promise<void> {
  const { id } = provider
  const [from, to] = [provider.baseUrl ?? '', wholeAddress(baseUrl)].map(each => URL.parse(each)?.hostname)
  if (!to || from === to || isNear(to) || !hasApiKey(id)) return
  if (!hostOfKey(id)) await providerRegistry.buildAdapter(provider).probe()
  const host = hostOfKey(id) ?? to
  if (host !== to) throw new ExplainedError(`The stored key is for ${host}. Enter the one for ${to}, too.`)
}

const FORMER_STAYS = 'The former one stays.'
const BOTH_STAY = 'The former address and key stay.'

/** If the vendor can't be reached, a new key is taken unseen. */
async function requireAccepted(adapter: ProviderAdapter, whatStays: string): Promise<void> {
  const { reason, error = '' } = await adapter.probe()
  if (reason === 'key') throw new ExplainedError(hasApiKey(adapter.id) ? `${error} ${whatStays}` : error)
}

function storeKey(id: string, key: string): void {
  setApiKey(id, key)
  forgetRefusal(id)
  forgetHostOfKey(id)
}

type Placed = Parameters<typeof providerRegistry.buildAdapter>[0]

/** Where a server of the user's own answers: its address is often given without the path of its models. */
async function ownAddress(provider: Placed, key?: string): Promise<string | null> {
  const given = wholeAddress(provider.baseUrl ?? '').replace(/\/+$/, '')
  const path = (VENDORS[provider.vendor].address?.path ?? '/v1').replace(/\/+$/, '')
  const longer = given + path
  if (!given || given.endsWith(path)) return given || null
  const test = (baseUrl: string) => providerRegistry.buildAdapter({ ...provider, baseUrl }, key).probe()
  if ((await test(given)).reason !== 'other') return given
  const { available, reason } = await test(longer)
  return available || reason === 'key' ? longer : given
}

/** A mistyped name would fail with every request. One that is offered here may have ended; another model answers then. */
async function requireModel(provider: ProviderAdapter, model: string): Promise<void> {
  if (!model || getKnownModels(provider.vendor).some(({ id }) => id === model)) return
  if (await provider.hasModel(model)) return
  const listed = (await provider.listModels()).filter(({ inCloud }) => !inCloud)
  const models = listed.slice(0, 3).map(({ id }) => id)
  const choice = models.length > 0 ? ` It has ${models.join(', ')}, for example.` : ''
  throw new ExplainedError(`${provider.name} has no model named ${model} that can chat.${choice}`)
}

/** A key that the vendor refuses doesn't replace the one that works. */
async function setKey(id: string, apiKey: string): Promise<true> {
  const key = apiKey.trim()
  if (!key) throw new ExplainedError('Key is empty')
  const provider = getProvider(id)
  if (provider) {
    await requireAccepted(providerRegistry.buildAdapter(provider, key), FORMER_STAYS)
    if (!getProvider(id)) throw new ExplainedError('This provider was removed in the meantime.')
  }
  storeKey(id, key)
  reloaded(getProvider(id))
  return true
}

function remove(id: string): boolean {
  providerRegistry.unregister(id)
  deleteApiKey(id)
  forgetRefusal(id)
  forgetHostOfKey(id)
  const name = getProvider(id)?.name
  const wasThere = removeProvider(id)
  tryAgain(id)
  if (wasThere) {
    addEvent({ workspaceId: DEFAULT_WS_ID, type: 'ProviderRemoved', payload: { providerId: id, name } })
  }
  return wasThere
}

/** An adapter keeps the address and key that it was built with, so a changed provider gets a new one. */
function reloaded(provider: ProviderConfig | null): ProviderConfig | null {
  if (provider) {
    providerRegistry.unregister(provider.id)
    providerRegistry.register(providerRegistry.buildAdapter(provider))
    tryAgain(provider.id)
  }
  return provider
}
