import type { ProviderType, ProviderVendor } from '../../../contract/index.ts'
import { THIS_COMPUTER } from '../../../contract/providers.ts'
import { VENDOR_IDS, VENDORS } from '../../../contract/vendors.ts'

export const PROVIDER_DISPLAY_NAMES = Object.fromEntries(
  VENDOR_IDS.map(id => [id, VENDORS[id].name]),
) as Readonly<Record<ProviderVendor, string>>

/** Vendors whose models run on this computer and need no key. */
export const LOCAL_VENDORS = VENDOR_IDS.filter(id => VENDORS[id].local)

export const ANTHROPIC_VENDORS: readonly ProviderVendor[] = ['anthropic']

/** A server of the user's own is local if it runs on this computer. */
export function providerType(vendor: ProviderVendor, baseUrl?: string | null): ProviderType {
  if (LOCAL_VENDORS.includes(vendor)) return 'local'
  const isHere = vendor === 'custom' && baseUrl && URL.canParse(baseUrl)
  return isHere && THIS_COMPUTER.test(new URL(baseUrl).hostname) ? 'local' : 'cloud'
}
