import type { RestAction } from '../../../../contract/index.ts'
import type { Capability } from './capability.ts'
import { getDiscoveryActions, getDiscoveryCapabilities, toAction } from './discovery.ts'
import { getMicrosoftGraphCapabilities } from './microsoftGraph.ts'

const reads = (name: string, description: string): RestAction => ({ name, description, safety: 'read_only' })
const writes = (name: string, description: string): RestAction => ({
  name,
  description,
  safety: 'destructive',
})

/** Actions that are built in here, by service. */
const REST_ACTION_CATALOG: Readonly<Record<string, readonly RestAction[]>> = {
  gmail: [
    reads('search_threads', 'Search email threads by query'),
    reads('get_thread', 'Fetch a single thread by ID'),
    reads('list_labels', 'List all Gmail labels'),
    writes('label_thread', 'Apply labels to a thread'),
    writes('unlabel_thread', 'Remove labels from a thread'),
    writes('create_draft', 'Create a new draft email'),
  ],
}

/** By product: the capability that a task uses if it names none. */
export const GOOGLE_DEFAULTS: Readonly<Record<string, string>> = {
  google_drive: 'files.list',
  google_calendar: 'events.list',
  google_slides: 'presentations.get',
  google_meet: 'spaces.create',
}

/**
 * What can be done on a service without its MCP server. Fails if Google's descriptions are needed and can't be read.
 */
export async function listRestActions(platformId: string): Promise<RestAction[]> {
  const known = REST_ACTION_CATALOG[platformId]
  if (known) return [...known]
  if (platformId === 'microsoft_365') return getMicrosoftGraphCapabilities().map(toAction)
  return getDiscoveryActions(platformId)
}

export const listCapabilities = async (platformId: string): Promise<readonly Capability[]> =>
  platformId === 'microsoft_365' ? getMicrosoftGraphCapabilities() : getDiscoveryCapabilities(platformId)

export async function findCapability(
  platformId: string,
  capabilityId: string | undefined,
): Promise<Capability | undefined> {
  if (!capabilityId) return undefined
  return (await listCapabilities(platformId)).find(({ id }) => id === capabilityId)
}
