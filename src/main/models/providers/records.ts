import { randomUUID } from 'node:crypto'
import type {
  NewProviderInput,
  ProviderConfig,
  ProviderPatch,
  ProviderVendor,
} from '../../../contract/index.ts'
import { VENDORS } from '../../../contract/vendors.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { db, flag, getAppPref, setAppPref, table, value } from '../../frame/storage/index.ts'
import { providerType } from './vendors.ts'

const RANK_STEP = 10

const REMOVED = 'removed_providers'

const providers = table<ProviderConfig>('provider_configs', {
  id: value(),
  vendor: value(),
  name: value(),
  type: value(),
  baseUrl: value(),
  defaultModel: value(),
  enabled: flag(),
  rank: { read: stored => (typeof stored === 'number' ? stored : 0), write: rank => rank },
  createdAt: value(),
  updatedAt: value(),
})

/** Adds a provider, at the end of the order of preference. */
export function addProvider(input: NewProviderInput): ProviderConfig {
  const { vendor, name, baseUrl, defaultModel, enabled } = checked(input)
  const now = new Date().toISOString()
  return providers.insert({
    id: randomUUID(),
    vendor,
    name,
    type: vendor === 'custom' ? providerType(vendor, baseUrl) : input.type,
    baseUrl: baseUrl || null,
    defaultModel,
    enabled,
    rank: lastRank() + RANK_STEP,
    createdAt: now,
    updatedAt: now,
  })
}

/** Changes a provider. A base address of null clears it; a name or model of null changes nothing. */
export function updateProvider(id: string, patch: ProviderPatch): ProviderConfig | null {
  const { name, baseUrl, defaultModel, enabled } = patch
  const vendor = getProvider(id)?.vendor
  if (vendor && baseUrl !== undefined) requireAddress(vendor, baseUrl)
  const isMoved = vendor === 'custom' && baseUrl !== undefined
  const changes = {
    name: name ?? undefined,
    baseUrl: baseUrl === '' ? null : baseUrl,
    type: isMoved ? providerType(vendor, baseUrl) : undefined,
    defaultModel: defaultModel ?? undefined,
    enabled,
    updatedAt: new Date().toISOString(),
  }
  return providers.update(id, changes)
}

export const getProvider = (id: string): ProviderConfig | null => providers.get(id)

/**
 * Corrects the types of providers. Earlier versions noted every server of the user's own as one that costs money, even
 * on this computer.
 */
export function correctTypes(): void {
  for (const { id, vendor, type, baseUrl } of listProviders()) {
    const right = vendor === 'custom' ? providerType(vendor, baseUrl) : type
    if (right !== type) providers.update(id, { type: right })
  }
}

/** All providers, in the order of preference. */
export const listProviders = (): ProviderConfig[] => providers.all('ORDER BY rank, created_at, rowid')

/** Sets the order of preference. Providers that aren't in the list keep their rank. */
export function reorderProviders(orderedIds: readonly string[]): void {
  const updatedAt = new Date().toISOString()
  db.transaction(() => {
    orderedIds.forEach((id, index) => {
      providers.update(id, { rank: index * RANK_STEP, updatedAt })
    })
  })
}

/** Removes a provider and answers whether there was one. The caller has to remove its key and its adapter. */
export function removeProvider(id: string): boolean {
  const provider = getProvider(id)
  if (!provider) return false
  return db.transaction(() => {
    const { name } = provider
    setAppPref(REMOVED, JSON.stringify([...listRemovedProviders(), { id, name }]))
    return providers.remove(id)
  })
}

/** Removed providers, which agents may still have on their lists. */
export const listRemovedProviders = (): Pick<ProviderConfig, 'id' | 'name'>[] =>
  JSON.parse(getAppPref(REMOVED) ?? '[]')

/** How many model providers are configured, and how many of them are in use. */
export function countProviders(): { all: number; enabled: number } {
  const row = db.get<{ all: number; enabled: number }>(
    'SELECT count(*) AS "all", count(*) FILTER (WHERE enabled = 1) AS enabled FROM provider_configs',
  )
  return row ?? { all: 0, enabled: 0 }
}

/**
 * Refuses vendors and types that don't exist. The vendor decides who receives the key, and the type whether the user is
 * asked before money is spent.
 */
function checked(input: NewProviderInput): NewProviderInput {
  const { vendor, type, defaultModel, baseUrl } = input
  if (!Object.hasOwn(VENDORS, vendor)) throw new ExplainedError(`Unknown provider vendor '${vendor}'`)
  if (type !== 'cloud' && type !== 'local') throw new ExplainedError(`Unknown provider type '${type}'`)
  if (typeof defaultModel !== 'string') throw new ExplainedError('The provider has no default model.')
  requireAddress(vendor, baseUrl)
  return input
}

/**
 * Fails if a vendor needs the user's own address and there is none. The key would otherwise have nowhere safe to go.
 */
function requireAddress(vendor: ProviderVendor, baseUrl: string | null | undefined): void {
  if (VENDORS[vendor]?.address === null && !baseUrl?.trim()) {
    throw new ExplainedError('This provider needs its base address.')
  }
}

function lastRank(): number {
  return db.get<{ rank: number | null }>('SELECT max(rank) AS rank FROM provider_configs')?.rank ?? -RANK_STEP
}
