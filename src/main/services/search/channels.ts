import { handle } from '../../frame/messages/index.ts'
import { setSearchConfig } from '../../frame/settings/index.ts'
import { deleteApiKey, setApiKey } from '../../models/keys/index.ts'
import { getSearchProvider } from './providers.ts'
import { searchStatus, searchWith } from './webSearch.ts'

export function registerSearchHandlers(): void {
  handle('websearch:status', searchStatus)
  handle('websearch:setKey', setKey)
  handle('websearch:select', providerId => {
    if (!getSearchProvider(providerId)) return unknownProvider(providerId)
    setSearchConfig({ searchProviderId: providerId })
    return { success: true }
  })
  handle('websearch:clearKey', providerId => {
    const provider = getSearchProvider(providerId)
    if (provider) deleteApiKey(provider.keyId)
    return { success: true }
  })
}

/**
 * Sets the key of a search provider. It is only stored once a search has succeeded with it, so the former key isn't
 * lost to a wrong one.
 */
async function setKey(providerId: string, text: string) {
  const provider = getSearchProvider(providerId)
  if (!provider) return unknownProvider(providerId)
  const key = text.trim()
  if (!key) return { success: false, error: 'Key is empty' } as const
  const outcome = await searchWith(provider, key, 'test', 1)
  if (!outcome.success) return outcome
  setApiKey(provider.keyId, key)
  setSearchConfig({ searchProviderId: providerId })
  return { success: true } as const
}

const unknownProvider = (id: string) =>
  ({ success: false, error: `Unknown search provider '${id}'` }) as const
