import type { ConnectorTriggerConfig } from '../../../../../../contract/index.ts'

/** Something that a connected service can do. */
export interface ResolvedCapability {
  readonly name: string
  readonly description: string
  readonly readOnly: boolean
  readonly destructive: boolean
  readonly source: NonNullable<ConnectorTriggerConfig['capabilitySource']>
  /** The product; absent for tools of the connection's own server. */
  readonly productId?: string
}

/** Events that the application itself watches for. */
const HYBRID_CAPABILITIES: readonly ResolvedCapability[] = [
  {
    name: 'gmail_watch_inbox',
    description: 'Watch for new emails in inbox',
    readOnly: true,
    destructive: false,
    source: 'hybrid',
    productId: 'gmail',
  },
]

/** For so long, the list waits for what named servers have besides. */
const BESIDES_MS = 5000

/** Everything that a connection can do. With `aggregateAll`, only what can start a workflow. */
export async function resolveCapabilities(
  credId: string,
  serviceId: string,
  aggregateAll: boolean,
): Promise<ResolvedCapability[]> {
  const { platforms } = window.tavik
  const endpoints = await platforms.mcpListEndpoints(credId)
  const verified = endpoints.filter(({ mcpVerified }) => mcpVerified)
  // Agents also use the named servers, and triggers watch the connection's own alone.
  const named = verified.filter(({ productId }) => !aggregateAll && productId !== serviceId)
  const servers = verified.length > 0 ? [undefined, ...named.map(({ productId }) => productId)] : []
  const late = new Promise<{ ok: false }>(resolve => setTimeout(resolve, BESIDES_MS, { ok: false }))
  const lists = await Promise.all(
    servers.map(productId => {
      const listed = platforms.mcpListTools(credId, productId)
      return productId ? Promise.race([listed, late]) : listed
    }),
  )
  const tools = lists
    .flatMap(listed => (listed.ok ? listed.tools : []))
    .filter(({ name }, at, all) => all.findIndex(each => each.name === name) === at)
    .map(
      ({ name, description, annotations }): ResolvedCapability => ({
        name,
        description,
        readOnly: annotations?.readOnlyHint ?? false,
        destructive: annotations?.destructiveHint ?? false,
        source: 'mcp',
      }),
    )
  const isWatched = aggregateAll && (serviceId === 'google_workspace' || serviceId === 'gmail')
  const others = isWatched ? HYBRID_CAPABILITIES : serviceId ? await restActions(serviceId) : []
  return [...tools, ...others.filter(({ name }) => !tools.some(tool => tool.name === name))]
}

const restActions = async (serviceId: string): Promise<ResolvedCapability[]> =>
  (await window.tavik.platforms.listRestActions(serviceId)).map(({ name, description, safety }) => ({
    name,
    description,
    readOnly: safety === 'read_only',
    destructive: safety === 'destructive',
    source: 'rest',
    productId: serviceId,
  }))

const WRITES = /^(create|update|delete|send|post|modify|write|patch|remove|add|insert)/i
const READS = /list|search|get|find|fetch|query|read/i

/** Whether something can be asked for new entries again and again. */
export function isResolvedTriggerCandidate(capability: ResolvedCapability): boolean {
  const { name, description, readOnly, destructive, source } = capability
  if (source === 'hybrid') return true
  if (destructive || WRITES.test(name)) return false
  // This reads a single record by its id, in which there are no new entries.
  if (source === 'rest' && name.endsWith('.get')) return false
  return readOnly || name.search(READS) === 0 || READS.test(description)
}
