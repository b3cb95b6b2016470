import type { PlatformCredential, Workflow } from '../../../../contract/index.ts'
import { ExplainedError, messageOf } from '../../../frame/errors/index.ts'
import {
  findCapability,
  getPlatformCredential,
  getValidAccessToken,
  isAccessRefused,
  readNews,
  testConnection,
  updatePlatformValidity,
} from '../../../services/connections/index.ts'
import { withReadableTimes } from '../../serviceActions/index.ts'
import { listEndedAccounts } from '../runs/lacks.ts'
import { reportStoppedWorkflows } from '../stopped.ts'
import { endWatches, isWatching } from '../store/triggers.ts'
import { listExternalEventWorkflows } from '../store/workflows.ts'
import { startRunsForNew, timeToAskFrom } from './lists.ts'
import { lookAt } from './look.ts'
import { endMailWatches, getMailWatches, watchMail } from './mail.ts'
import { watchSheet } from './sheets.ts'
import { watchTools } from './tools.ts'

const POLL_MS = 120_000
const LOOKS_AN_HOUR = 30
let looks = 0
let timer: NodeJS.Timeout | undefined
/** The accounts that are being looked at. If a service answers slowly, its next look waits for this one, and no other does. */
const underWay = new Set<string>()

/** The start-up step. The first look comes with the first tick. */
export function startEventPoller(): void {
  if (timer) return
  // Read before the connections are checked: it matters which of them had failed before.
  getMailWatches()
  timer = setInterval(tick, POLL_MS)
  console.log('[EventPoller] Started — polling every 2 minutes')
}

async function tick(): Promise<void> {
  try {
    await Promise.all([pollOnce(), looks++ % LOOKS_AN_HOUR === 0 && testEndedAccounts()])
  } catch (error) {
    console.error('[EventPoller] Tick error:', error)
  }
}

/** Starts runs for all that is new where workflows watch. `isAsked`: by the user, just now. Answers what went wrong, in sentences for the user. */
export async function pollOnce(isAsked = false): Promise<string[]> {
  const workflows = listExternalEventWorkflows()
  endWatches()
  endMailWatches(workflows.filter(workflow => sourceOf(workflow) === 'mail'))
  const isFree = ({ connectorAccountId }: Workflow) => !underWay.has(connectorAccountId ?? '')
  return lookFor(isAsked ? workflows : workflows.filter(isFree), isAsked)
}

/**
 * Begins to watch for a workflow with a new trigger. What is there already starts nothing, but everything after that
 * does.
 */
export async function beginWatching(workflowId: string): Promise<string[]> {
  if (isWatching(workflowId)) return []
  const workflows = listExternalEventWorkflows().filter(({ id }) => id === workflowId)
  return lookFor(workflows.filter(workflow => sourceOf(workflow) !== 'mail'))
}

async function lookFor(workflows: readonly Workflow[], isAsked = false): Promise<string[]> {
  const accounts = Map.groupBy(workflows, ({ connectorAccountId }) => connectorAccountId ?? '')
  const looks = [...accounts].map(async ([id, watching]) => {
    underWay.add(id)
    return lookForAccount(id, watching, isAsked).finally(() => underWay.delete(id))
  })
  const problems = (await Promise.all(looks)).flat()
  reportStoppedWorkflows()
  return problems
}

type Source = 'sheets' | 'tools' | 'capability' | 'mail'

function sourceOf({ connectorConfig }: Workflow): Source {
  const { capabilitySource, productId, mcpTool, triggerType } = connectorConfig ?? {}
  const isTool = capabilitySource === 'mcp' || (mcpTool && !capabilitySource)
  if (isTool) return 'tools'
  if (productId === 'gmail') return 'mail'
  if (capabilitySource === 'rest') return 'capability'
  if (capabilitySource === 'hybrid') return productId ? 'tools' : 'mail'
  return triggerType === 'sheets_row_added' ? 'sheets' : 'mail'
}

async function lookForAccount(
  accountId: string,
  workflows: readonly Workflow[],
  isAsked: boolean,
): Promise<string[]> {
  const account = getPlatformCredential(accountId)
  if (!account) return workflows.map(({ name }) => `The connection that “${name}” watches was removed.`)
  const look = lookAt(account)
  const { sheets = [], tools = [], capability = [], mail = [] } = Object.groupBy(workflows, sourceOf)
  for (const workflow of sheets) {
    await look.attempt(`Sheets poll failed for workflow "${workflow.name}"`, [workflow], () =>
      watchSheet(workflow, isAsked),
    )
  }
  await watchTools(account, tools, look)
  for (const workflow of capability) {
    const name = workflow.connectorConfig?.capabilityName
    await look.attempt(`REST poll failed for ${account.alias} cap=${name}`, [workflow], () =>
      watchCapability(account, workflow),
    )
  }
  if (mail.length > 0) {
    await look.attempt(`Gmail poll failed for ${account.alias}`, mail, () => watchMail(accountId, mail))
  }
  look.end()
  return look.problems
}

async function watchCapability({ id }: PlatformCredential, workflow: Workflow): Promise<void> {
  const { capabilityName: name = '', productId = '' } = workflow.connectorConfig ?? {}
  const capability = await findCapability(productId, name)
  if (capability?.safety !== 'read_only') {
    throw new ExplainedError(
      `REST capability not found: ${productId}/${name}`,
      `“${workflow.name}” watches nothing that can be read. Choose another trigger tool.`,
    )
  }
  // What an MCP server gives stays as it is: a step may hand it back to one, which needs the offset of a time.
  const list = { workflow, name, productId, fired: 'REST trigger fired', told: withReadableTimes }
  const checkedAt = new Date()
  await startRunsForNew(list, await readNews(id, capability, timeToAskFrom(list)), checkedAt)
}

/** Workflows that wait for an account don't ask it, so else nobody would notice that it lets us in. */
async function testEndedAccounts(): Promise<void> {
  for (const id of listEndedAccounts()) {
    await testConnection(id).catch(error => console.warn('[EventPoller] Still no way in:', messageOf(error)))
  }
}

/** The start-up check: whether the connections that workflows need can still be used. */
export async function verifyConnectorCredentials(): Promise<void> {
  await testEndedAccounts()
  const ids = new Set(listExternalEventWorkflows().map(({ connectorAccountId }) => connectorAccountId ?? ''))
  for (const id of ids) {
    // An MCP server checks by itself who may use it.
    if (getPlatformCredential(id)?.authType === 'mcp') continue
    try {
      await getValidAccessToken(id)
      updatePlatformValidity(id, true)
    } catch (error) {
      if (isAccessRefused(error)) updatePlatformValidity(id, false)
    }
  }
  reportStoppedWorkflows()
}
