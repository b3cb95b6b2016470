import {
  asUser,
  callTool,
  extractText,
  getMcpEndpoint,
  getPlatformCredential,
  listTools,
  type McpToolResult,
  nameOfService,
  reasonOf,
  resolveMcpEndpointUrl,
  setMcpTierConfirmed,
  withServiceToken,
} from '../connections/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { HttpError } from '../http/index.ts'
import { sessionLog } from '../storage/index.ts'
import { unlessAborted } from '../work/index.ts'
import { type Action, asksForChange, effectOfTool, type Input } from './action.ts'
import { type Choice, canChoose, choose, NothingFits } from './choice.ts'
import type { Job } from './job.ts'
import { type Refusal, refusalOf } from './permission.ts'
import { keepInTask, send } from './send.ts'
import { type Operation, type Service, serviceOf } from './services/index.ts'

export interface Outcome {
  readonly result: string
  readonly route: Action['route']
  /** Nothing was done, and `result` says why. */
  readonly refusal?: Refusal
  /** What was made, for the next run of the same step to go on with. */
  readonly createdId?: string
}

/**
 * Does what a job asks for in its service: first it is settled what that is, then the user decides, then it is sent. The
 * service's MCP server comes before its own interface.
 */
export async function act(job: Job, signal: AbortSignal): Promise<Outcome> {
  if (!hasServer(job)) return viaRest(job, signal)
  // Where there is no other way, the failure says what the user lacks.
  if (canChoose(job) || !(await isOpenWithoutServer(job, signal))) return viaMcp(job, signal)
  sessionLog('MCP_SKIPPED_NO_CAPABLE_PROVIDER', { platform: job.platformId })
  return viaRest(job, signal)
}

/** One whose user signs in only there is asked without a test before it. */
function hasServer({ credentialId, platformId: productId }: Job): boolean {
  const { mcpVerified = false, authType } = getPlatformCredential(credentialId) ?? {}
  const endpoint = getMcpEndpoint(credentialId, productId)
  if (endpoint?.mcpTierConfirmed === 'rest_only') return false
  const isWanted = authType === 'mcp' || (endpoint?.mcpVerified ?? mcpVerified)
  return isWanted && resolveMcpEndpointUrl({ credentialId, productId }) !== null
}

async function isOpenWithoutServer({ platformId }: Job, signal: AbortSignal): Promise<boolean> {
  const { operations } = await unlessAborted(serviceOf(platformId), signal)
  return operations.length > 0
}

async function viaMcp(job: Job, signal: AbortSignal): Promise<Outcome> {
  const { credentialId, platformId, capabilityId, isStep } = job
  const server = { credentialId, productId: platformId }
  const tools = await unlessAborted(asUser(server, listTools), signal)
  const offers = tools.map(tool => ({ ...tool, effect: effectOfTool(tool) }))
  const named = offers.filter(({ name }) => name === capabilityId)
  // The action was chosen from those of the service's own interface.
  if (capabilityId && named.length === 0) return viaRest(job, signal)

  const { offer, input, provider } = await choose(capabilityId ? named : offers, job, signal)
  const { name } = offer
  sessionLog('MCP_TOOL_SELECTED', {
    tool: name,
    platform: platformId,
    provider,
    ...(isStep && { context: 'workflow' }),
  })
  keepInTask(job.taskId, { providerUsed: `mcp:${platformId}` })
  const action: Action = { ...offer, platformId, credentialId, route: 'mcp', input }
  const refusal = await refusalOf(action, job, signal)
  if (refusal) return { result: refusal.sentence, route: 'mcp', refusal }

  const answer = await send(action, job, signal, () =>
    asUser(server, (url, auth) => callTool(url, auth, name, input, signal)),
  )
  if (!answer.isError) return { result: extractText(answer), route: 'mcp' }
  const failure = new ExplainedError(extractText(answer))
  if (!isWithoutPermission(answer)) throw failure
  return instead(job, { name, input }, failure, signal)
}

/** Some servers show their tools to everybody, and let only a few use them. */
const isWithoutPermission = ({ content }: McpToolResult) =>
  /does not have permission|permission denied/i.test(content.find(({ type }) => type === 'text')?.text ?? '')

/** Has the service's own interface do what its MCP server won't. Where it can, it comes first from then on. */
async function instead(
  job: Job,
  refused: { readonly name: string; readonly input: Input },
  failure: ExplainedError,
  signal: AbortSignal,
): Promise<Outcome> {
  const { credentialId, platformId } = job
  sessionLog('MCP_PERMISSION_FALLBACK', { tool: refused.name, platform: platformId })
  const { operations } = await serviceOf(platformId)
  const same = operations.find(({ name }) => name === refused.name)
  let outcome: Outcome
  try {
    outcome = await viaRest(job, signal, same && { offer: same, input: refused.input })
  } catch (error) {
    signal.throwIfAborted()
    if (same) throw error
    console.warn(`[Acting] ${platformId} can't do it without its MCP server either:`, error)
    throw failure
  }
  if (!outcome.refusal) {
    setMcpTierConfirmed(credentialId, platformId, 'rest_only')
    sessionLog('MCP_TIER_CACHED', { credentialId, platform: platformId, tier: 'rest_only' })
  }
  return outcome
}

type Chosen = Pick<Choice<Operation>, 'offer' | 'input'>

/** `agreed` is what the user has said yes to already. */
async function viaRest(job: Job, signal: AbortSignal, agreed?: Chosen): Promise<Outcome> {
  const { credentialId, platformId, capabilityId, targetResourceId } = job
  keepInTask(job.taskId, { providerUsed: `platform:${platformId}` })
  const service = await unlessAborted(serviceOf(platformId, capabilityId), signal)
  if (service.operations.length === 0) throw nothingOffered(job)
  const { offer, input: chosen } = onTarget(agreed ?? (await decide(service, job, signal)), service, job)
  const ask = <T>(request: (token: string) => Promise<T>) => withServiceToken(credentialId, request)
  try {
    const { prepare } = offer
    const prepared =
      prepare &&
      (await unlessAborted(
        ask(token => prepare(token, chosen)),
        signal,
      ))
    const { input, target } = { input: chosen, target: undefined, ...prepared }
    const given = Object.fromEntries(Object.entries(input).filter(([, value]) => value !== undefined))
    const action: Action = { ...offer, platformId, credentialId, route: 'rest', input: given, target }
    const refusal = agreed ? null : await refusalOf(action, job, signal)
    if (refusal) return { result: refusal.sentence, route: 'rest', refusal }

    const data = await send(action, job, signal, () =>
      ask(token => offer.run(token, given, job.input !== '')),
    )
    const { id } = (data ?? {}) as { readonly id?: string }
    return {
      result: (typeof data === 'string' ? data : JSON.stringify(data, null, 2)) || `“${offer.name}” is done.`,
      route: 'rest',
      createdId: offer.laterAs && !targetResourceId ? id : undefined,
    }
  } catch (error) {
    throw error instanceof HttpError ? refusedBy(platformId, error) : error
  }
}

function nothingOffered(job: Job): ExplainedError {
  const { platformId, capabilityId } = job
  const service = nameOfService(platformId)
  // Its server was asked before, and has no such tool any more.
  if (capabilityId && hasServer(job)) {
    return new ExplainedError(
      `Unknown capability: ${capabilityId} for ${platformId}`,
      `${service} doesn’t offer “${capabilityId}”. Choose another action.`,
    )
  }
  return new ExplainedError(
    `Unknown platform: ${platformId}`,
    `Nothing can be done in ${service} without its MCP server. Enter its address on the card under Settings → Connections, or press “Verify MCP” there.`,
  )
}

function refusedBy(platformId: string, error: HttpError): ExplainedError {
  const reason = error.status === null ? error.sentence : reasonOf(error)
  const advice = error.status === 404 ? '. Check its name, and whether this account may see it.' : ''
  return new ExplainedError(error.message, `Error from ${platformId}: ${reason}${advice}`, { cause: error })
}

async function decide(service: Service, job: Job, signal: AbortSignal): Promise<Chosen> {
  const { operations, byWords, writesInput } = service
  const { platformId, capabilityId, input: handedOver } = job
  const find = (wanted: string) => {
    const offer = operations.find(({ name }) => name === wanted)
    if (offer) return offer
    throw new ExplainedError(`Unknown capability: ${wanted} for ${platformId}`)
  }
  let failure: unknown
  if (!(capabilityId && handedOver && writesInput)) {
    try {
      return await choose(capabilityId ? [find(capabilityId)] : operations, job, signal)
    } catch (error) {
      signal.throwIfAborted()
      if (canChoose(job) || error instanceof NothingFits) throw error
      failure = error
    }
  }
  // Then the words decide. But to list mails isn't to send one.
  const { name, input } = byWords(job)
  const offer = find(name)
  if (!capabilityId && offer.effect === 'reads' && asksForChange(job.request)) throw failure
  return { offer, input }
}

/** What the user has chosen, or an earlier run has made, is what it is done to. */
function onTarget(chosen: Chosen, { operations }: Service, { targetResourceId }: Job): Chosen {
  if (!targetResourceId) return chosen
  const { laterAs } = chosen.offer
  const offer = operations.find(({ name }) => name === laterAs) ?? chosen.offer
  const { targetField } = offer
  return { offer, input: { ...chosen.input, ...(targetField && { [targetField]: targetResourceId }) } }
}
