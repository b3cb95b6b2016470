import type { ProviderConfig } from '../../../../../../contract/index.ts'

type Providers = readonly ProviderConfig[]

/** Whether the order was ever set, by the user or by the application. */
export const areRanked = (providers: Providers) => providers.some(({ rank }) => rank !== providers[0]?.rank)

/** The providers in the order in which they are tried. As long as none was set, those on this computer come first. */
export function providersInOrder(providers: Providers): ProviderConfig[] {
  const isLocal = ({ type }: ProviderConfig) => Number(type === 'local')
  return providers.toSorted(
    areRanked(providers)
      ? (a, b) => a.rank - b.rank
      : (a, b) => isLocal(b) - isLocal(a) || a.name.localeCompare(b.name),
  )
}

/** Moves a provider to another place in the list. */
export function moved(providers: Providers, id: string, to: number): ProviderConfig[] {
  const provider = providers.find(each => each.id === id)
  return provider ? providers.filter(each => each !== provider).toSpliced(to, 0, provider) : [...providers]
}

export const idsOf = (providers: Providers) => providers.map(({ id }) => id)
