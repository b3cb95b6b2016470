import type { ProviderConfig } from '../../../../contract/index.ts'
import { messageOf } from '../../../shared/index.ts'
import type { VendorChoice } from './vendors.ts'

/** What the user has entered for a new provider. */
export interface ProviderDraft {
  readonly vendor: VendorChoice
  readonly model: string
  readonly address: string
  readonly apiKey: string
}

export const draftFor = (vendor: VendorChoice): ProviderDraft => ({
  vendor,
  model: vendor.defaultModel,
  address: '',
  apiKey: '',
})

export const lacksKey = ({ vendor, apiKey }: ProviderDraft) => !vendor.local && !apiKey.trim()

/** What is wrong with the address, if the vendor needs one. The key is sent there. */
export function addressProblem({
  vendor,
  address,
}: Pick<ProviderDraft, 'vendor' | 'address'>): string | null {
  if (!vendor.asksAddress) return null
  if (!address.trim()) return 'Enter the base address of the provider; its key is sent there only.'
  if (/^https?:/i.test(address.trim()) && URL.canParse(address.trim())) return null
  return 'The base address has to be a whole one, such as https://models.example.com/v1.'
}

/** Stores the provider with its key. Whether it answers is for `testProvider` to say. */
export function addProvider({ vendor, model, address, apiKey }: ProviderDraft): Promise<ProviderConfig> {
  return window.tavik.providers.add(
    {
      name: vendor.label,
      vendor: vendor.id,
      type: vendor.local ? 'local' : 'cloud',
      defaultModel: model.trim(),
      enabled: true,
      ...(vendor.asksAddress && { baseUrl: address.trim() }),
    },
    apiKey.trim() || undefined,
  )
}

/** Asks the vendor itself. Answers why it can't be used, as a sentence, or null when it can. */
export async function testProvider(id: string): Promise<string | null> {
  try {
    const { available, error } = await window.tavik.providers.test(id)
    return available ? null : error || 'The provider gave no answer. Try again later.'
  } catch (error) {
    return messageOf(error)
  }
}
