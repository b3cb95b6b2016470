import type { ProviderVendor } from '../../../../contract/index.ts'
import { VENDOR_IDS, VENDORS } from '../../../../contract/vendors.ts'
import { type AddressName, address } from '../../../frame/addresses/index.ts'
import { ANTHROPIC_VENDORS } from '../../providers/index.ts'

/**
 * Where a vendor's API is reached when the provider has no address of its own. Some need one; Anthropic's providers
 * never have any.
 */
export const PROVIDER_BASE_URLS: Readonly<Partial<Record<ProviderVendor, string>>> = Object.fromEntries(
  VENDOR_IDS.flatMap(id => {
    const known = ANTHROPIC_VENDORS.includes(id) ? null : VENDORS[id].address
    return known ? [[id, address(known.name as AddressName) + known.path]] : []
  }),
)
