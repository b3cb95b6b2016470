import type { ModelVendor, ProviderVendor } from '../../../../contract/index.ts'
import { VENDOR_IDS, VENDORS } from '../../../../contract/vendors.ts'

export interface VendorChoice extends ModelVendor {
  readonly id: ProviderVendor
}

export const vendorChoice = (id: ProviderVendor): VendorChoice => ({ id, ...VENDORS[id] })

const offeredIn = (place: ModelVendor['offeredIn'][number]) =>
  VENDOR_IDS.map(vendorChoice).filter(vendor => vendor.offeredIn.includes(place))

export const SETTINGS_VENDORS = offeredIn('settings')

/** The vendors that the first run offers. */
export const PIPELINE_VENDORS = offeredIn('first run')

/** Whether the user enters the vendor's address. */
export const asksAddress = (id: ProviderVendor): boolean => VENDORS[id]?.address === null
