import type { ProviderConfig } from '../../contract/index.ts'
import { getApiKey } from '../keys/index.ts'
import { listProviders } from '../providers/index.ts'

/** A vendor with the user's key for it. */
export interface KeyedProvider {
  readonly id: string
  readonly vendor: string
  readonly apiKey: string
}

type Vendor = Pick<KeyedProvider, 'vendor'>

const isOf = ({ vendor }: Vendor, name: string) => vendor.toLowerCase().includes(name)

/** The first provider of a vendor. */
export const providerOf = <T extends Vendor>(providers: readonly T[], name: string): T | undefined =>
  providers.find(provider => isOf(provider, name))

/** The user's providers of these vendors that have a key, in the user's order; disabled ones too. */
export function keyedProviders(...vendors: readonly string[]): KeyedProvider[] {
  return withKeys(listProviders().filter(provider => vendors.some(name => isOf(provider, name))))
}

/** Of a vendor whose first provider alone counts. */
export function firstKeyedProvider(vendor: string): KeyedProvider[] {
  const first = providerOf(listProviders(), vendor)
  return first ? withKeys([first]) : []
}

function withKeys(providers: readonly ProviderConfig[]): KeyedProvider[] {
  return providers.flatMap(({ id, vendor }) => {
    const apiKey = getApiKey(id)
    return apiKey ? [{ id, vendor, apiKey }] : []
  })
}
