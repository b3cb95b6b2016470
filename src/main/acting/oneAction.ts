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
import { type Action, asksForChange, effectOfTool, type Input, type Offer } from './action.ts'
import { type Choice, choose, NothingFits } from './choice.ts'
import { type Deed, hasRead, type Job, type JobSoFar } from './job.ts'
import { withListChanges } from './lists.ts'
import { type Question, type Refusal, refusalOf } from './permission.ts'
import { keepInTask, send } from './send.ts'
import { type Operation, type Service, serviceOf } from './services/index.ts'
import { canChoose } from './takeTool.ts'

/** An action that was carried out. */
export interface Outcome extends Deed {
  /** Of a change: whether the user wants something more after it. */
  readonly goesOn: boolean
  /** What was made, for the next run of the same step to go on with. */
  readonly createdId?: string
}

/** Nothing is left to be chosen, and it can wait for the user as it is. */
export interface Settled extends Pick<Choice<Offer>, 'goesOn'> {
  readonly action: Action
  /** As the model has chosen it. */
  readonly chosen: Input
}

export interface Waiting extends Question {
  readonly settled: Settled
}

/** What came of it: null when there is nothing left to do but to tell the user. */
type Next = Outcome | Refusal | Waiting | null

/**
 * Does what comes next for a job in its service: first it is settled what that is, then the user decides, then it is sent.
 * `agreed` is what the user has said yes to already.
 */
export const doNext = async (job: JobSoFar, signal: AbortSignal, agreed?: Settled): Promise<Next> =>
  carryOut(agreed ?? (await settle(job, signal)), job, signal, agreed !== undefined)

async function carryOut(
  settled: Settled | null,
  job: JobSoFar,
  signal: AbortSignal,
  hasAgreed = false,
): Promise<Next> {
  if (!settled) return null
  const { action } = settled
  const refusal = await refusalOf(action, job, signal, hasAgreed)
  if (refusal) return 'question' in refusal ? { ...refusal, settled } : refusal
  return action.route === 'mcp' ? callOnServer(settled, job, signal) : callService(settled, job, signal)
}

/** The service's MCP server comes before its own interface. */
async function settle(job: JobSoFar, signal: AbortSignal): Promise<Settled | null> {
  if (!hasServer(job)) return settleInService(job, signal)
  // Where there is no other way, the failure says what the user lacks.
  if (canChoose(job) || !(await isOpenWithoutServer(job, signal))) return settleOnServer(job, signal)
  sessionLog('MCP_SKIPPED_NO_CAPABLE_PROVIDER', { platform: job.platformId })
  return settleInService(job, signal)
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

async function settleOnServer(job: JobSoFar, signal: AbortSignal): Promise<Settled | null> {
  const { credentialId, platformId, capabilityId, isStep } = job
  const tools = await unlessAborted(asUser({ credentialId, productId: platformId }, listTools), signal)
  const offers = tools.map(tool => ({ ...tool, effect: effectOfTool(tool) }))
  // The action was chosen from those of the service's own interface.
  if (capabilityId && !offers.some(({ name }) => name === capabilityId)) return settleInService(job, signal)

  const choice = await choose(openTo(job, offers), job, signal)
  if (!choice) return null
  const { offer, input, goesOn, provider } = choice
  const line = { tool: offer.name, platform: platformId, provider, ...(isStep && { context: 'workflow' }) }
  sessionLog('MCP_TOOL_SELECTED', line)
  keepInTask(job.taskId, { providerUsed: `mcp:${platformId}` })
  requireTarget(job, offer, input)
  return { action: actionOf(offer, job, 'mcp', input), chosen: input, goesOn }
}

const actionOf = (
  { name, description, effect, annotations }: Offer,
  { platformId, credentialId }: Job,
  route: Action['route'],
  input: Input,
): Action => ({ name, description, effect, annotations, platformId, credentialId, route, input })

async function callOnServer(settled: Settled, job: JobSoFar, signal: AbortSignal): Promise<Next> {
  const { action, chosen, goesOn } = settled
  const { name, effect, input, credentialId, platformId } = action
  const answer = await send(action, job, signal, () =>
    asUser({ credentialId, productId: platformId }, (url, auth) => callTool(url, auth, name, input, signal)),
  )
  if (!answer.isError) return { name, effect, input: chosen, goesOn, answer: extractText(answer) }
  const failure = new ExplainedError(extractText(answer))
  if (!isWithoutPermission(answer)) throw failure
  return instead(settled, job, failure, signal)
}

/** An action that the user has chosen is the only one that changes anything. */
const openTo = <T extends Offer>({ capabilityId }: Job, offers: readonly T[]): readonly T[] =>
  capabilityId ? offers.filter(({ name, effect }) => name === capabilityId || effect === 'reads') : offers

/** What was read could lead a server's tool, which has no field for it that we know, to something else. */
function requireTarget(job: JobSoFar, { name, effect }: Offer, input: Input): void {
  const { targetResourceId } = job
  if (!targetResourceId || effect === 'reads' || !hasRead(job)) return
  if (JSON.stringify(input).includes(targetResourceId)) return
  throw new ExplainedError(
    `"${name}" would change something else than ${targetResourceId}`,
    `“${name}” would have changed something else than what you have chosen, so it was not carried out.`,
  )
}

/** Some servers show their tools to everybody, and let only a few use them. */
const isWithoutPermission = ({ content }: McpToolResult) =>
  /does not have permission|permission denied/i.test(content.find(({ type }) => type === 'text')?.text ?? '')

/** Has the service's own interface do what its MCP server won't. Where it can, it comes first from then on. */
async function instead(
  { action, goesOn }: Settled,
  job: JobSoFar,
  failure: ExplainedError,
  signal: AbortSignal,
): Promise<Next> {
  const { credentialId, platformId, name, input } = action
  sessionLog('MCP_PERMISSION_FALLBACK', { tool: name, platform: platformId })
  const { operations } = await serviceOf(platformId)
  const same = operations.find(offer => offer.name === name)
  let next: Next
  try {
    next = same
      ? await carryOut(await prepared({ offer: same, input, goesOn }, job, signal), job, signal, true)
      : await carryOut(await settleInService(job, signal), job, signal)
  } catch (error) {
    signal.throwIfAborted()
    if (same) throw error
    console.warn(`[Acting] ${platformId} can't do it without its MCP server either:`, error)
    throw failure
  }
  if (next && 'answer' in next) {
    setMcpTierConfirmed(credentialId, platformId, 'rest_only')
    sessionLog('MCP_TIER_CACHED', { credentialId, platform: platformId, tier: 'rest_only' })
  }
  return next
}

type Chosen = Pick<Choice<Operation>, 'offer' | 'input' | 'goesOn'>

async function settleInService(job: JobSoFar, signal: AbortSignal): Promise<Settled | null> {
  const { platformId, capabilityId } = job
  keepInTask(job.taskId, { providerUsed: `platform:${platformId}` })
  const service = await unlessAborted(serviceOf(platformId, capabilityId), signal)
  if (service.operations.length === 0) throw nothingOffered(job)
  const chosen = await decide(service, job, signal)
  return chosen && prepared(onTarget(chosen, service, job), job, signal)
}

/** With all that the question has to show, and the service wants to know. */
async function prepared(
  { offer, input: chosen, goesOn }: Chosen,
  job: JobSoFar,
  signal: AbortSignal,
): Promise<Settled> {
  const { prepare, replacesLists } = offer
  const ready =
    prepare &&
    (await unlessRefused(
      job,
      unlessAborted(
        withServiceToken(job.credentialId, token => prepare(token, chosen)),
        signal,
      ),
    ))
  const { input, target, present = {} } = { target: undefined, ...(ready ?? { input: chosen }) }
  const whole = replacesLists ? await withListChanges(input, present, offer, job, signal) : input
  const given = Object.fromEntries(Object.entries(whole).filter(([, value]) => value !== undefined))
  return { action: { ...actionOf(offer, job, 'rest', given), target, present }, chosen, goesOn }
}

async function callService(
  { action, chosen, goesOn }: Settled,
  job: JobSoFar,
  signal: AbortSignal,
): Promise<Outcome> {
  const { name, effect, input } = action
  const offer = find(await unlessAborted(serviceOf(job.platformId, name), signal), name, job)
  const isFromOutside = job.input !== '' || hasRead(job)
  const run = () => withServiceToken(job.credentialId, token => offer.run(token, input, isFromOutside))
  const data = await unlessRefused(job, send(action, job, signal, run))
  const { id, incomplete } = (data ?? {}) as { readonly id?: string; readonly incomplete?: string }
  const answer = (typeof data === 'string' ? data : JSON.stringify(data, null, 2)) || `“${name}” is done.`
  const createdId = offer.laterAs && !job.targetResourceId ? id : undefined
  return { name, effect, input: chosen, goesOn, answer, incomplete, createdId }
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

/** A refusal by the service says whose it is, and what to do. */
async function unlessRefused<T>({ platformId }: Job, answer: Promise<T>): Promise<T> {
  try {
    return await answer
  } catch (error) {
    if (!(error instanceof HttpError)) throw error
    const reason = error.status === null ? error.sentence : reasonOf(error)
    const advice = error.status === 404 ? '. Check its name, and whether this account may see it.' : ''
    throw new ExplainedError(error.message, `Error from ${platformId}: ${reason}${advice}`, { cause: error })
  }
}

function find({ operations }: Service, wanted: string, { platformId }: Job): Operation {
  const offer = operations.find(({ name }) => name === wanted)
  if (offer) return offer
  throw new ExplainedError(`Unknown capability: ${wanted} for ${platformId}`)
}

async function decide(service: Service, job: JobSoFar, signal: AbortSignal): Promise<Chosen | null> {
  const { operations, byWords, writesInput } = service
  const { capabilityId, input: handedOver, done } = job
  if (capabilityId) find(service, capabilityId, job)
  let failure: unknown
  if (!(capabilityId && handedOver && writesInput)) {
    try {
      return await choose(openTo(job, operations), job, signal)
    } catch (error) {
      signal.throwIfAborted()
      if (canChoose(job) || error instanceof NothingFits) throw error
      failure = error
    }
  }
  // Then the words decide. But to list mails isn't to send one.
  const found = done.length > 0 ? null : byWords(job)
  const offer = found && find(service, found.name, job)
  const onlyReads = !offer || offer.effect === 'reads'
  if (!capabilityId && onlyReads && asksForChange(job.request)) throw failure
  return offer && { offer, input: found.input, goesOn: false }
}

/** What the user has chosen, or an earlier run has made, is what is changed. */
function onTarget(chosen: Chosen, { operations }: Service, { targetResourceId, capabilityId }: Job): Chosen {
  if (!targetResourceId) return chosen
  const { laterAs } = chosen.offer
  const offer = operations.find(({ name }) => name === laterAs) ?? chosen.offer
  const { targetField = '', effect, name } = offer
  const isOther = effect === 'reads' && name !== capabilityId && chosen.input[targetField]
  if (!targetField || isOther) return { ...chosen, offer }
  return { ...chosen, offer, input: { ...chosen.input, [targetField]: targetResourceId } }
}
