/*
 * Picks the provider and model that are to serve a request. It walks the providers in the user's
 * order and takes the first that has no reason to be skipped and whose adapter is loaded; those
 * passed over go along in the result with their reasons. Nothing is remembered between calls, so a
 * caller whose request failed has to name that provider in excludeIds to get the next one.
 */
import type { ProviderConfig, ProviderVendor } from '../../contract/index.ts'
import { getApiKey } from '../keys/index.ts'
import { LOCAL_VENDORS, listProviders } from '../providers/index.ts'
import type { ProviderAdapter } from './adapters/index.ts'
import { CAPABILITY_VENDORS, CAPABLE_MODELS, type Capability } from './capabilities.ts'
import { providerRegistry } from './registry.ts'

export interface ProviderResolution {
  readonly config: ProviderConfig
  readonly adapter: ProviderAdapter
  readonly model: string
  readonly skipped: readonly SkippedProvider[]
}

interface SkippedProvider {
  readonly id: string
  readonly vendor: ProviderVendor
  readonly reason: string
}

interface ResolveOptions {
  /** Who asks, for the log. */
  readonly caller?: string
  readonly excludeIds?: readonly string[]
}

/** The first provider in the user's order that can serve this capability now. */
export function resolveProvider(
  capability: Capability,
  { caller = 'unknown', excludeIds = [] }: ResolveOptions = {},
): ProviderResolution | null {
  if (capability === 'vision') {
    console.log(
      `[resolver] vision capability requested by '${caller}' — no configured provider supports vision input`,
    )
    return null
  }
  const prefix = `[resolver] '${caller}' capability=${capability}:`
  const skipped: SkippedProvider[] = []
  // A function and not a string, since the list is still empty here and is filled by the loop
  // below.
  const passedOver = () => skipped.map(({ vendor, reason }) => `${vendor}:${reason}`).join(', ')

  for (const config of listProviders()) {
    const { id, vendor } = config
    const adapter = providerRegistry.get(id)
    const reason = reasonToSkip(config, capability, excludeIds)
    if (reason || !adapter) {
      skipped.push({ id, vendor, reason: reason ?? 'adapter not loaded' })
      continue
    }
    if (skipped.length > 0) {
      console.log(`${prefix} skipped [${passedOver()}] → selected ${vendor} ${id.slice(0, 8)}`)
    }
    // An entry for the vendor in CAPABLE_MODELS outranks the model the user has set; defaultModel
    // counts only where there is none.
    return { config, adapter, model: CAPABLE_MODELS[vendor] ?? config.defaultModel, skipped }
  }
  console.log(`${prefix} no provider available. Skipped: [${passedOver()}]`)
  return null
}

function reasonToSkip(
  { id, vendor, enabled }: ProviderConfig,
  capability: Capability,
  excludeIds: readonly string[],
): string | null {
  const vendors = CAPABILITY_VENDORS[capability]
  if (!enabled) return 'disabled'
  if (excludeIds.includes(id)) return 'excluded (live-call failure)'
  if (vendors !== 'all' && !vendors.includes(vendor)) return `no ${capability} support`
  // Goes by the vendor, not by the type stored with the provider. The key is looked up last, so a
  // disabled or excluded provider is reported as such, even if it has no key either.
  if (!LOCAL_VENDORS.includes(vendor) && !getApiKey(id)) return 'no valid key'
  return null
}
