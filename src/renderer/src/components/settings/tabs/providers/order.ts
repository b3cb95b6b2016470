import type { ProviderConfig } from '../../../../../../contract/index.ts'

type Providers = readonly ProviderConfig[]

/** Whether the user or the application has ever put the providers in order. */
export const areRanked = (providers: Providers) => providers.some(({ rank }) => rank !== providers[0]?.rank)

/** The order in which providers are tried. Until it is settled, those of this computer come first. */
export function inOrder(providers: Providers): ProviderConfig[] {
  const isLocal = ({ type }: ProviderConfig) => Number(type === 'local')
  return providers.toSorted(
    areRanked(providers)
      ? (a, b) => a.rank - b.rank
      : (a, b) => isLocal(b) - isLocal(a) || a.name.localeCompare(b.name),
  )
}

/** Takes a provider to a place in the list; those between move up or down. */
export function moved(providers: Providers, id: string, to: number): ProviderConfig[] {
  const provider = providers.find(each => each.id === id)
  return provider ? providers.filter(each => each !== provider).toSpliced(to, 0, provider) : [...providers]
}

export const idsOf = (providers: Providers) => providers.map(({ id }) => id)
