import type { MCPTool, PlatformCredential, Workflow } from '../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../frame/storage/index.ts'
import { checkDispatch } from '../../../records/governance/index.ts'
import {
  asUser,
  callTool,
  dataIn,
  getMcpEndpoint,
  getMcpEndpointsForCredential,
  type Item,
  isWrapped,
  itemsIn,
  listTools,
  type McpToolResult,
  resolveMcpEndpointUrl,
  withRefusal,
} from '../../../services/connections/index.ts'
import { startRunsForNew, type WatchedList } from './lists.ts'
import type { Look } from './look.ts'
import { idFieldOf } from './own.ts'

/** Asks the account's MCP servers for what is new there. */
export async function watchTools(
  account: PlatformCredential,
  workflows: readonly Workflow[],
  look: Look,
): Promise<void> {
  for (const [productId, watching] of Map.groupBy(workflows, workflow => productOf(account, workflow))) {
    const server = productId && { credentialId: account.id, productId }
    if (server) await watchServer(account, server, watching, look)
    else {
      look.skip(
        `The server that tells what is new in ${account.alias} has to be verified again, under Settings → Connections.`,
        watching,
      )
    }
  }
}

/**
 * The product whose server is asked. Undefined if it has no server that works, since nobody can then say what is new. Only
 * tools of the account's own server can be chosen, so no other is asked in its place: that would tell of something else.
 */
function productOf(
  { id, platformId }: PlatformCredential,
  { connectorConfig }: Workflow,
): string | undefined {
  if (connectorConfig?.capabilitySource !== 'hybrid') {
    if (resolveMcpEndpointUrl({ credentialId: id, productId: platformId })) return platformId
    const known = getMcpEndpointsForCredential(id).filter(({ mcpVerifiedAt }) => mcpVerifiedAt)
    const verified = known.find(({ mcpVerified }) => mcpVerified)
    return (verified ?? known[0])?.productId ?? platformId
  }
  const endpoint = getMcpEndpoint(id, connectorConfig.productId ?? '')
  return endpoint?.mcpVerified && endpoint.mcpTierConfirmed !== 'rest_only' ? endpoint.productId : undefined
}

async function watchServer(
  { alias, platformId }: PlatformCredential,
  server: Parameters<typeof asUser>[0],
  workflows: readonly Workflow[],
  look: Look,
): Promise<void> {
  let tools: readonly MCPTool[] = []
  const isOwn = server.productId === platformId
  const isListed = await look.attempt(
    `Could not fetch tool annotations for ${alias} — skipping MCP poll`,
    workflows,
    async () => {
      tools = await asUser(server, listTools)
    },
    { isWhole: false, isOwn },
  )
  if (!isListed) return
  const wanted = workflows.flatMap(workflow => toolsFor(workflow, tools).map(name => ({ workflow, name })))
  for (const [name, watching] of Map.groupBy(wanted, each => each.name)) {
    const concerned = watching.map(({ workflow }) => workflow)
    if (!tools.some(tool => tool.name === name)) {
      look.skip(`“${name}” is no longer offered by ${alias}.`, concerned)
    } else if (checkDispatch(DEFAULT_WS_ID, name, platformId) === 'block') {
      look.skip(`Tool "${name}" blocked by policy for ${alias} — skipping`, concerned)
    } else if (!changesNothing(tools.find(tool => tool.name === name))) {
      look.skip(
        `Tool "${name}" is not annotated read-only — skipping for safety. Configure a read-only polling tool or use a workflow step for write operations.`,
        concerned,
      )
    } else {
      const read = async () => {
        const checkedAt = new Date()
        const result = await asUser(server, (url, auth) => callTool(url, auth, name, {}))
        // A refusal taken for an empty list would leave all that is there for the next look, as new.
        const answer = withRefusal(result)
        for (const { workflow } of watching) {
          const { items, within } = entriesIn(answer, workflow)
          const list = { workflow, name, productId: server.productId, fired: 'Triggered', within }
          await startRunsForNew(list, items, checkedAt)
        }
      }
      await look.attempt(`MCP poll failed for ${alias} tool=${name}`, concerned, read, { isOwn })
    }
  }
}

/** The entries of a list, wherever they stand in the answer. */
function entriesIn(
  result: McpToolResult,
  workflow: Workflow,
): Pick<WatchedList, 'within'> & { items: Item[] } {
  const { listField } = workflow.connectorConfig ?? {}
  const isInside = isWrapped(result)
  const answer = dataIn(result)
  // An empty list was once shown with what is around it, so triggers can have that name.
  const isNamed = listField !== undefined && !(isInside && listField === 'result')
  const found = isNamed ? Object(answer)[listField] : answer
  const items = itemsIn(found)
  const within = isInside && listField !== 'result' ? ['result'] : []
  const idField = idFieldOf(workflow)
  const [only = {}] = items
  const isEntry = [found, ...Object.values(Object(found))].some(
    each => Array.isArray(each) && each.includes(only),
  )
  if (items.length !== 1 || isEntry || only[idField] != null) return { items, within }
  // Such as `{"success":true,"data":{"rows":[…]}}`.
  const lists = Object.values(only).filter(Array.isArray)
  const inner = lists.find(list => list.some(each => Object(each)[idField] != null))
  return lists.length > 0 ? { items: itemsIn(inner ?? []), within: [...within, 'within'] } : { items, within }
}

const changesNothing = (tool?: MCPTool) => tool?.annotations?.readOnlyHint === true

/** The tools to call: the one that the user has chosen or, for a whole product, all that need no input. */
function toolsFor({ connectorConfig }: Workflow, tools: readonly MCPTool[]): string[] {
  const { capabilitySource, mcpTool, capabilityName } = connectorConfig ?? {}
  if (capabilitySource !== 'hybrid') return [mcpTool ?? capabilityName ?? []].flat()
  return tools
    .filter(tool => changesNothing(tool) && !tool.annotations?.destructiveHint)
    .filter(({ inputSchema: { required } }) => !Array.isArray(required) || required.length === 0)
    .map(({ name }) => name)
}
