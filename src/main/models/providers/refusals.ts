import type { ProviderRefusal } from '../../../contract/index.ts'
import { getAppPref, setAppPref } from '../../frame/storage/index.ts'

const REFUSALS = 'provider_refusals'

/** After a refusal, work goes to other providers for so long. Then this one is tried again. */
const REST_MS = 10 * 60_000

type Refusals = Readonly<Record<string, ProviderRefusal>>

const readRefusals = (): Refusals => JSON.parse(getAppPref(REFUSALS) ?? '{}')

/** Why a provider has refused all work; undefined once it has answered again. */
export const refusalOfProvider = (id: string): ProviderRefusal | undefined => readRefusals()[id]

export function noteRefusal(id: string, fault: ProviderRefusal['fault']): void {
  setAppPref(REFUSALS, JSON.stringify({ ...readRefusals(), [id]: { fault, at: new Date().toISOString() } }))
}

export function forgetRefusal(id: string): void {
  const { [id]: refusal, ...others } = readRefusals()
  if (refusal) setAppPref(REFUSALS, JSON.stringify(others))
}

/** Whether a provider would most likely refuse the next request, too. */
export function isRefusing(id: string): boolean {
  const refusal = refusalOfProvider(id)
  return refusal !== undefined && Math.abs(Date.now() - Date.parse(refusal.at)) < REST_MS
}
