import type { ProviderConfig, ProviderFault } from '../../../../contract/index.ts'
import { THIS_COMPUTER, wholeAddress } from '../../../../contract/providers.ts'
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

/** Whether a provider's models run on this computer. That can also hold for a server of the user's own. */
export function isLocal({ vendor, address }: Pick<ProviderDraft, 'vendor' | 'address'>): boolean {
  if (vendor.id !== 'custom') return vendor.local
  return THIS_COMPUTER.test(URL.parse(wholeAddress(address))?.hostname ?? '')
}

export const lacksKey = (draft: ProviderDraft) => !isLocal(draft) && !draft.apiKey.trim()

/** What is wrong with the address, if the vendor needs one. The key is sent there, so it has to be right. */
export function addressProblem({
  vendor,
  address,
}: Pick<ProviderDraft, 'vendor' | 'address'>): string | null {
  if (vendor.address) return null
  if (!address.trim()) return 'Enter the base address of the provider; its key is sent there only.'
  const whole = wholeAddress(address)
  if (/^https?:/i.test(whole) && URL.canParse(whole)) return null
  return 'The base address has to be a whole one, such as https://models.example.com/v1.'
}

/** Stores a provider with its key. `faultOfProvider` then says whether it works. */
export function storeProvider(draft: ProviderDraft): Promise<ProviderConfig> {
  const { vendor, model, address, apiKey } = draft
  return window.tavik.providers.add(
    {
      name: vendor.label,
      vendor: vendor.id,
      type: isLocal(draft) ? 'local' : 'cloud',
      defaultModel: model.trim(),
      enabled: true,
      ...(!vendor.address && { baseUrl: address.trim() }),
    },
    apiKey.trim() || undefined,
  )
}

/** Tries a provider. Answers why it can't be used, as a sentence and as a code; null if it works. */
export async function faultOfProvider(id: string): Promise<{ error: string; reason?: ProviderFault } | null> {
  try {
    const { available, error, reason } = await window.tavik.providers.test(id)
    return available ? null : { error: error || 'The provider gave no answer. Try again later.', reason }
  } catch (error) {
    return { error: messageOf(error) }
  }
}
