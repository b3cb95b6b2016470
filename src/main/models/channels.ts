/*
 * Answers the messages about providers by joining three stores: the records, the keys and the
 * registry of live adapters. A change is written to the record or the key first, and an adapter is
 * then built from the result and registered. Tests and model lists are answered by the registered
 * adapter, so a change that skipped the rebuilding would leave them with the earlier address or
 * key. Adding and removing also leave an event in the default workspace.
 */
import type { NewProviderInput, ProviderConfig } from '../../contract/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { addEvent } from '../events/index.ts'
import { deleteApiKey, getApiKey, hasApiKey, setApiKey } from '../keys/index.ts'
import { handle, handleOk, handleOr } from '../messages/index.ts'
import {
  addProvider,
  getProvider,
  listProviders,
  listRemovedProviders,
  removeProvider,
  reorderProviders,
  updateProvider,
} from '../providers/index.ts'
import { DEFAULT_WS_ID } from '../storage/index.ts'
import { PROVIDER_BASE_URLS } from './adapters/index.ts'
import { providerRegistry } from './registry.ts'
import { fetchAllUsage } from './usage.ts'

/** A change of a provider's record is one of its adapter, too, so both are made here. */
export function registerProviderHandlers(): void {
  handle('provider:add', add)
  handle('provider:remove', remove)
  handle('provider:list', listProviders)
  handle('provider:listRemoved', listRemovedProviders)
  handle('provider:update', (id, patch) => reloaded(updateProvider(id, patch)))
  // The key is trimmed before it is stored, so " sk-1 " is kept as "sk-1". One of spaces alone
  // throws before the stored key is touched.
  handle('provider:setKey', (id, apiKey) => {
    const key = apiKey.trim()
    if (!key) throw new ExplainedError('Key is empty')
    setApiKey(id, key)
    reloaded(getProvider(id))
    return true
  })
  handle('provider:hasKey', hasApiKey)
  // A provider without a registered adapter gives an answer of the same shape as a failed probe,
  // so the caller has one form to handle.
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
  handleOk('providers:setDefaultModel', ({ providerId, model }) => {
    reloaded(updateProvider(providerId, { defaultModel: model }))
  })
  handleOr(
    'dashboard:getUsage',
    () => [],
    () => fetchAllUsage(listProviders().map(provider => ({ ...provider, apiKey: getApiKey(provider.id) }))),
  )
}

/** A key that can't be stored leaves the provider without one: it can be entered later. */
function add(config: NewProviderInput, apiKey?: string): ProviderConfig {
  // An empty address counts as none, because of ||, and gives way to the vendor's own.
  const provider = addProvider({ ...config, baseUrl: config.baseUrl || PROVIDER_BASE_URLS[config.vendor] })
  const key = apiKey?.trim()
  // The key needs the id that addProvider has just given, and must be stored before the adapter is
  // built, which keeps the key it finds then.
  if (key) setApiKey(provider.id, key)
  providerRegistry.register(providerRegistry.buildAdapter(provider))
  const { id: providerId, vendor, name } = provider
  addEvent({ workspaceId: DEFAULT_WS_ID, type: 'ProviderAdded', payload: { providerId, vendor, name } })
  return provider
}

/**
 * The adapter and the key go even if there is no record. The event depends on the record, so a
 * second removal returns false and adds none.
 */
function remove(id: string): boolean {
  providerRegistry.unregister(id)
  deleteApiKey(id)
  const wasThere = removeProvider(id)
  if (wasThere) {
    addEvent({ workspaceId: DEFAULT_WS_ID, type: 'ProviderRemoved', payload: { providerId: id } })
  }
  return wasThere
}

/** An adapter keeps the address and key that it was built with, so a changed provider gets a new one. */
function reloaded(provider: ProviderConfig | null): ProviderConfig | null {
  // Null, for an id without a record, passes through and leaves the registry alone.
  if (provider) {
    providerRegistry.unregister(provider.id)
    providerRegistry.register(providerRegistry.buildAdapter(provider))
  }
  return provider
}
