import { createHash } from 'node:crypto'
import { mailsIn } from '../../../contract/mails.ts'
import { ExplainedError, messageOf } from '../../frame/errors/index.ts'
import { countingChanges, HttpError } from '../../frame/http/index.ts'
import { sessionLog } from '../../frame/storage/index.ts'
import { inLine, unlessAborted } from '../../frame/work/index.ts'
import { getTask } from '../../records/tasks/index.ts'
import {
  asUser,
  callTool,
  extractText,
  getMcpEndpoint,
  getMcpEndpointsForCredential,
  getPlatformCredential,
  hasMorePages,
  isAccessRefused,
  isOnlyOnServer,
  knownIn,
  listNameIn,
  listTools,
  type McpToolResult,
  nameOfPlace,
  noteUsed,
  reasonOfRefusal,
  resolveMcpEndpointUrl,
  setMcpTierConfirmed,
  withRefusal,
  withServiceToken,
} from '../../services/connections/index.ts'
import {
  type Action,
  actionNameForUser,
  effectOfTool,
  type Input,
  isRecord,
  isWorse,
  type Offer,
} from './action.ts'
import { type Choice, chooseAction } from './choice.ts'
import { type Deed, hasRead, type Job, type JobSoFar } from './job.ts'
import { askForListChanges } from './listChanges.ts'
import { blameInputOnFailure, fillInAgainOnFailure, requireAddresses, requireFields } from './misfilled.ts'
import { CONTENT, flattenFields } from './parameters.ts'
import { askAndRecordPermission, type Question, type Refusal } from './permission.ts'
import { agreeToMention, doubtOfRepeat, doubtOfUnnamedAddresses, noteAgreedRecipients } from './recipients.ts'
import { addToTaskMeta, askService, changesMadeInTask, sendAndNoteChange } from './send.ts'
import { loadService, type Operation, type Prepared, type Service } from './services/index.ts'
import { isBlank } from './services/shaped.ts'
import { withReadableTimes } from './services/times.ts'
import { canModelChooseTools, NothingFits, Unchosen } from './takeTool.ts'
import { reportingChange } from './telling.ts'
import { holdWhileAsked } from './waiting.ts'

/** An action that was carried out. */
export interface Outcome extends Deed {
  /** Only for changes: whether the user wants something more after it. */
  readonly goesOn: boolean
  /** The id of something that was created. The next run of the same step changes that. */
  readonly createdId?: string
}

/** An action with all that it needs to be carried out. As such, a task can keep it until the user has answered. */
export interface SettledAction extends Pick<Choice<Offer>, 'goesOn'> {
  readonly action: Action
  /** The fields as the model has chosen them. */
  readonly chosen: Input
  /** The vendor whose model has chosen them. */
  readonly provider?: string | undefined
  /** Of what overwrites: a sign for what would be lost. It changes with that. */
  readonly overwrites?: string
}

export interface Waiting extends Question {
  readonly settled: SettledAction
}

/** The outcome where something has changed since the user was asked, so that they have agreed to something else. */
export const CHANGED = 'changed'

/** What came of an action: null where the model has chosen none, since all is done and the user only has to be told. */
type ActionResult = Outcome | Refusal | Waiting | typeof CHANGED | null

/**
 * Does what comes next for a job in its service: a model chooses the action, the user is asked where they have a say,
 * and it is sent. `agreed` is an action that the user has said yes to before, in Approvals.
 */
export const doNextAction = (
  soFar: JobSoFar,
  signal: AbortSignal,
  agreed?: SettledAction,
): Promise<ActionResult> =>
  fillInAgainOnFailure(soFar, async job => {
    const settled = agreed && !job.misfilled ? agreed : await settleAction(job, signal)
    return askAndCarryOut(settled, job, signal, settled === agreed)
  })

async function askAndCarryOut(
  settled: SettledAction | null,
  job: JobSoFar,
  signal: AbortSignal,
  hasAgreed = false,
): Promise<ActionResult> {
  if (!settled) return null
  const { action } = settled
  const unnamed = action.effect === 'reads' ? undefined : doubtOfUnnamedAddresses(settled, job)
  const whyAgain = job.whyAgain ?? unnamed ?? doubtOfRepeat(action.name, settled.chosen, job)
  const refusal = await askAndRecordPermission(action, { ...job, whyAgain }, signal, hasAgreed, question =>
    holdWhileAsked(job, { question, settled }),
  )
  if (refusal) return 'question' in refusal ? { ...refusal, settled } : refusal
  // The question has named them.
  if (unnamed && whyAgain === unnamed) agreeToMention(action.name, mailsIn(unnamed))
  // A step that may act unasked answers whoever writes.
  if (!job.isStep || hasAgreed) noteAgreedRecipients(action, job.taskId)
  const call = () =>
    action.route === 'mcp' ? callOnServer(settled, job, signal) : callService(settled, job, signal)
  const { chosen: input, goesOn } = settled
  return action.effect === 'reads' ? blameInputOnFailure({ name: action.name, input, goesOn }, call) : call()
}

/**
 * Chooses the next action: among the tools of the service's MCP server if it can be used, or else among the operations
 * of the service's own interface. A model that can't choose tools does better with the latter.
 */
async function settleAction(job: JobSoFar, signal: AbortSignal): Promise<SettledAction | null> {
  if (!hasServer(job)) return settleInService(job, signal)
  // If there is no other way, the error says what the user needs.
  if (canModelChooseTools(job) || !(await canDoWithoutServer(job, signal))) return settleOnServer(job, signal)
  sessionLog('MCP_SKIPPED_NO_CAPABLE_PROVIDER', { platform: job.platformId })
  return settleInService(job, signal)
}

/** Whether an MCP server is used: the service's own or, for an action that the user has chosen, a named one. */
const hasServer = (job: Job): boolean =>
  usesOwnServer(job) || (job.capabilityId !== undefined && namedServers(job).length > 0)

/** The verified servers that the user has named for the account. Those of a suite's account are each for one product. */
const namedServers = ({ credentialId, platformId, capabilityId }: Job): string[] =>
  getPlatformCredential(credentialId)?.platformId !== platformId
    ? []
    : getMcpEndpointsForCredential(credentialId)
        // If one no longer lets the user in, it says so where its action was chosen.
        .filter(({ mcpVerified, mcpVerifiedAt }) => (capabilityId ? mcpVerifiedAt : mcpVerified))
        .map(({ productId }) => productId)
        .filter(productId => productId !== platformId)

/** If the user has only signed in to the service's own server, that doesn't have to be tested first. */
function usesOwnServer({ credentialId, platformId: productId }: Job): boolean {
  const { mcpVerified = false, authType } = getPlatformCredential(credentialId) ?? {}
  const endpoint = getMcpEndpoint(credentialId, productId)
  if (endpoint?.mcpTierConfirmed === 'rest_only') return false
  const isWanted = authType === 'mcp' || (endpoint?.mcpVerified ?? mcpVerified)
  return isWanted && resolveMcpEndpointUrl({ credentialId, productId }) !== null
}

async function canDoWithoutServer({ credentialId, platformId }: Job, signal: AbortSignal): Promise<boolean> {
  if (isOnlyOnServer(credentialId)) return false
  const { operations } = await unlessAborted(loadService(platformId), signal)
  return operations.length > 0
}

async function settleOnServer(job: JobSoFar, signal: AbortSignal): Promise<SettledAction | null> {
  const { platformId, capabilityId, isStep } = job
  const offers = await listToolsOnServers(job, signal)
  const silent = namedServers(job).filter(server => isSilent(job, server))
  // The user has chosen this action from the service's own interface.
  if (capabilityId && !offers.some(({ name }) => name === capabilityId)) return settleInService(job, signal)

  const choice = await chooseAction(offersOpenTo(job, offers), job, signal).catch(error => {
    if (!(error instanceof NothingFits) || error instanceof Unchosen || silent.length === 0) throw error
    const why = 'gave no answer or refused the key: if this needs it, try again later.'
    const sentence = `${error.sentence} “${silent.join('”, “')}” ${why}`
    throw new NothingFits(error.message, sentence)
  })
  if (!choice) return null
  const { offer, input, goesOn, provider } = choice
  const line = { tool: offer.name, platform: platformId, provider, ...(isStep && { context: 'workflow' }) }
  sessionLog('MCP_TOOL_SELECTED', line)
  addToTaskMeta(job.taskId, { providerUsed: `mcp:${platformId}` })
  await blameInputOnFailure({ name: offer.name, input, goesOn }, () => {
    requireFields(offer, input)
    requireTarget(job, offer, input)
  })
  // Another company's server is asked about, allowed and spared by its own name.
  const action = actionOf(offer, { ...job, platformId: offer.server }, 'mcp', input)
  return { action, chosen: input, goesOn, provider }
}

type OfferOnServer = Offer & { readonly server: string }

/** For so long, an action waits for what a server may have besides. Nobody sits before a step, and some servers sleep at night. */
const BESIDES_MS = 5000
const BESIDES_STEP_MS = 30_000
/** For so long after a failure, actions do without it. */
const REST_MS = 60_000
const failedAt = new Map<string, number>()

/** A task gives up too early to tell a step anything. */
const placeOf = ({ credentialId, isStep }: Job, server: string) => `${credentialId} ${server} ${isStep}`

const isSilent = (job: Job, server: string, ms = REST_MS): boolean =>
  Date.now() - (failedAt.get(placeOf(job, server)) ?? 0) < ms

/** The tools of the service's own server, then those of the named ones. Of two with the same name, the first counts. */
async function listToolsOnServers(job: JobSoFar, signal: AbortSignal): Promise<OfferOnServer[]> {
  const own = usesOwnServer(job) ? await askService(job, signal, () => listToolsOf(job.platformId, job)) : []
  const besides = job.capabilityId
    ? await listWithChosen(job, own, signal)
    : await Promise.all(namedServers(job).map(server => listBesides(server, job, signal)))
  const offers = [own, besides].flat(2)
  return offers.filter(({ name }, at) => offers.findIndex(offer => offer.name === name) === at)
}

/** The tools of the server that has the chosen action, if neither the service's own one nor the service itself has that. */
async function listWithChosen(
  job: JobSoFar,
  own: readonly Offer[],
  signal: AbortSignal,
): Promise<OfferOnServer[]> {
  const { credentialId, platformId, capabilityId } = job
  const named = namedServers(job)
  const hasIt = (offers: readonly Offer[]) => offers.some(({ name }) => name === capabilityId)
  if (hasIt(own) || named.length === 0) return []
  // Without a key of the service, only a server can do it.
  if (!isOnlyOnServer(credentialId)) {
    const { operations } = await askService(job, signal, () => loadService(platformId, capabilityId))
    if (hasIt(operations)) return []
  }
  // The service's own server can have it, though nobody has verified that.
  for (const server of usesOwnServer(job) ? named : [platformId, ...named]) {
    // One that has worked and now fails may be the one that was meant, also if it had no such action before. No other gets
    // what was for it.
    const offers = getMcpEndpoint(credentialId, server)?.mcpVerifiedAt
      ? await askService(job, signal, () => listToolsOf(server, job))
      : await listBesides(server, job, signal)
    if (hasIt(offers)) return offers
  }
  return []
}

async function listToolsOf(productId: string, { credentialId }: Job): Promise<OfferOnServer[]> {
  const tools = await asUser({ credentialId, productId }, listTools)
  return tools.map(tool => ({ ...tool, effect: effectOfTool(tool), server: productId }))
}

/** As `listToolsOf`, but nothing waits long for these tools, or fails without them. */
async function listBesides(server: string, job: Job, signal: AbortSignal): Promise<OfferOnServer[]> {
  if (isSilent(job, server)) return []
  const listing = listToolsOf(server, job)
  try {
    // One that never answers holds up the first step, and not each.
    const isPatient = job.isStep && !isSilent(job, server, 10 * REST_MS)
    const limit = AbortSignal.timeout(isPatient ? BESIDES_STEP_MS : BESIDES_MS)
    return await unlessAborted(listing, AbortSignal.any([signal, limit]))
  } catch (error) {
    signal.throwIfAborted()
    const place = placeOf(job, server)
    failedAt.set(place, Date.now())
    // One that answers late is there for the next action.
    listing.then(() => failedAt.delete(place)).catch(() => {})
    console.warn(`[Acting] The tools of ${server} can't be listed:`, error)
    return []
  }
}

const actionOf = (
  { name, description, effect, annotations }: Offer,
  { platformId, credentialId }: Job,
  route: Action['route'],
  input: Input,
): Action => ({ name, description, effect, annotations, platformId, credentialId, route, input })

const FIRST_PAGE = 'This is only the first page of a list. There is more.'

async function callOnServer(
  settled: SettledAction,
  job: JobSoFar,
  signal: AbortSignal,
): Promise<ActionResult> {
  const { action, chosen, goesOn } = settled
  const { name, effect, input, credentialId, platformId } = action
  const isNamed = platformId !== job.platformId
  // Without it, the service's own server would get what was meant for this one.
  if (isNamed && !getMcpEndpoint(credentialId, platformId)) {
    throw new ExplainedError(`The server “${platformId}” was removed, so this was not carried out.`)
  }
  const call = () =>
    asUser({ credentialId, productId: platformId }, (url, auth) => callTool(url, auth, name, input, signal))
  const change = async () => {
    const told = await call()
    // Some servers repeat what they were given, such as the title of an issue.
    const text = extractText(told)
    const isRepeated = flattenFields(input).some(
      ({ value }) => /^Error: ./.test(String(value)) && text.startsWith(String(value)),
    )
    return isRepeated ? told : withRefusal(told)
  }
  const reportedChange = reportingChange(change, action, job, whatToolHasMade)
  const answer = await sendAndNoteChange(action, job, signal, effect === 'reads' ? call : reportedChange)
  if (!answer.isError) {
    noteUsed(credentialId, platformId)
    const text = extractText(answer)
    const { readOnlyHint, destructiveHint } = action.annotations ?? {}
    const mayOnlyRead = (readOnlyHint ?? destructiveHint) === undefined
    const incomplete = (effect === 'reads' || mayOnlyRead) && hasMorePages(answer) ? FIRST_PAGE : undefined
    const data = knownIn(answer)
    const list = Array.isArray(data) ? data : Object(data)[listNameIn(data) ?? '']
    const isList = Array.isArray(list) && list.some(isRecord)
    return { name, effect, input: chosen, goesOn, answer: text, incomplete, isList, mayOnlyRead }
  }
  const failure = new ExplainedError(extractText(answer))
  if (isNamed || !isRefusedForPermission(answer)) throw failure
  return doWithoutServer(settled, job, failure, signal)
}

/** What a tool says of what it has made. It can have made that before it failed. */
const whatToolHasMade = (answer: McpToolResult): unknown =>
  answer.isError ? undefined : ((answer.structuredContent && knownIn(answer)) ?? extractText(answer))

/** An action that the user has chosen is the only one that changes anything. */
const offersOpenTo = <T extends Offer>({ capabilityId }: Job, offers: readonly T[]): readonly T[] =>
  capabilityId ? offers.filter(({ name, effect }) => name === capabilityId || effect === 'reads') : offers

/**
 * Fails if a server's tool doesn't use the chosen target. After something was read, that could have led it elsewhere,
 * and we don't know in which field it belongs.
 */
function requireTarget(job: JobSoFar, { name, effect }: Offer, input: Input): void {
  const { targetResourceId } = job
  if (!targetResourceId || effect === 'reads' || !hasRead(job)) return
  if (JSON.stringify(input).includes(targetResourceId)) return
  throw new ExplainedError(
    `"${name}" would change something else than ${targetResourceId}`,
    `“${name}” would have changed something else than what you have chosen, so it was not carried out.`,
  )
}

/**
 * Whether a tool has refused for lack of permission. Some servers list their tools for everybody, and let only a few
 * use them.
 */
const isRefusedForPermission = ({ content }: McpToolResult) =>
  /does not have permission|permission denied/i.test(content.find(({ type }) => type === 'text')?.text ?? '')

/**
 * Has the service's own interface do what its MCP server has refused. If that works, the server isn't asked any more.
 */
async function doWithoutServer(
  { action, goesOn }: SettledAction,
  job: JobSoFar,
  failure: ExplainedError,
  signal: AbortSignal,
): Promise<ActionResult> {
  const { credentialId, platformId, name, input, effect } = action
  sessionLog('MCP_PERMISSION_FALLBACK', { tool: name, platform: platformId })
  const { operations } = await loadService(platformId)
  const same = operations.find(offer => offer.name === name)
  // A server can call a look what deletes here, so that nobody was asked.
  const hasAgreed = same && !isWorse(same.effect, effect)
  let next: ActionResult
  try {
    next = same
      ? await askAndCarryOut(
          await prepareAction({ offer: same, input, goesOn }, job, signal),
          job,
          signal,
          hasAgreed,
        )
      : await askAndCarryOut(await settleInService(job, signal), job, signal)
  } catch (error) {
    signal.throwIfAborted()
    if (same) throw error
    console.warn(`[Acting] ${platformId} can't do it without its MCP server either:`, error)
    throw failure
  }
  // Only verifying it again brings a server back, so one that was never verified stays in use.
  const isVerified = getMcpEndpoint(credentialId, platformId)?.mcpVerified
  if (isVerified && next && next !== CHANGED && 'answer' in next) {
    setMcpTierConfirmed(credentialId, platformId, 'rest_only')
    sessionLog('MCP_TIER_CACHED', { credentialId, platform: platformId, tier: 'rest_only' })
  }
  return next
}

/**
 * An operation that was chosen, with its fields. Where no model could choose, there is no `provider`: the request's
 * words did.
 */
type ChosenOperation = Pick<Choice<Operation>, 'offer' | 'input' | 'goesOn'> &
  Partial<Pick<Choice<Operation>, 'provider'>>

async function settleInService(job: JobSoFar, signal: AbortSignal): Promise<SettledAction | null> {
  const { platformId, capabilityId } = job
  addToTaskMeta(job.taskId, { providerUsed: `platform:${platformId}` })
  const service = await askService(job, signal, () => loadService(platformId, capabilityId))
  if (service.operations.length === 0) throw nothingOfferedError(job)
  const chosen = await chooseOperation(service, job, signal)
  return chosen && prepareAction(withChosenTarget(chosen, service, job), job, signal)
}

/** The action with everything that the question shows and the service needs. */
async function prepareAction(
  { offer, input: chosen, goesOn, provider }: ChosenOperation,
  job: JobSoFar,
  signal: AbortSignal,
): Promise<SettledAction> {
  const {
    input,
    target,
    present = {},
    called,
    entered,
  } = await blameInputOnFailure({ name: offer.name, input: chosen, goesOn }, () => {
    if (provider) requireFields(offer, chosen, '')
    return lookUpTarget(offer, provider ? withoutInventedFields(chosen, offer) : chosen, job, signal)
  })
  const withLists = offer.replacesLists ? await askForListChanges(input, present, offer, job, signal) : input
  const sentInput = Object.fromEntries(Object.entries(withLists).filter(([, value]) => value !== undefined))
  // Guests and those who share a file are only in what a service describes itself.
  if (offer.replacesLists && offer.effect !== 'reads') {
    await blameInputOnFailure({ name: offer.name, input: chosen, goesOn }, () => requireAddresses(sentInput))
  }
  const action = { ...actionOf(offer, job, 'rest', sentInput), target, present, called }
  return {
    action,
    chosen,
    goesOn,
    provider,
    ...(offer.effect === 'overwrites' && { overwrites: hashOfLoss({ ...action, entered }) }),
  }
}

/**
 * Models make up fields, such as for a file that is to go along or a folder. The question would show these, though they are
 * never sent. Fails where that is all the text there is: a document would be empty. What has no text, such as a label, is done, and
 * what describes a file isn't in it. Where a service describes its actions itself, that is looked after there. What overwrites
 * is looked at once more with all that was chosen, so it keeps these fields.
 */
function withoutInventedFields(chosen: Input, { inputSchema, effect, replacesLists }: Operation): Input {
  const { properties } = inputSchema
  if (effect === 'reads' || replacesLists || !isRecord(properties)) return chosen
  const given = Object.entries(chosen)
  const known = given.filter(([name]) => name in properties)
  const sent = JSON.stringify(known)
  const isText = ([name, value]: [string, unknown]) =>
    CONTENT.test(name) &&
    name !== 'description' &&
    (typeof value === 'string' || isRecord(value)) &&
    !isBlank(value)
  const takesText = Object.keys(properties).some(name => CONTENT.test(name))
  const isLost = (field: [string, unknown]) => isText(field) && !sent.includes(JSON.stringify(field[1]))
  const lost = !takesText || known.some(isText) ? undefined : given.find(isLost)
  if (!lost) return effect === 'overwrites' ? chosen : Object.fromEntries(known)
  const names = Object.keys(properties).join(', ')
  throw new ExplainedError(
    `There is no field “${lost[0]}” here, so its text would be missing. These are there: ${names}.`,
  )
}

/** Finds out to what an operation is done, and what stands there now. */
async function lookUpTarget(
  { prepare }: Operation,
  chosen: Input,
  job: Job,
  signal: AbortSignal,
): Promise<Prepared> {
  if (!prepare) return { input: chosen }
  const { credentialId } = job
  const lookUp = () => withServiceToken(credentialId, token => prepare(token, chosen))
  return explainRefusal(job, askService(job, signal, lookUp))
}

/**
 * A sign for what an action would overwrite. If it is another one when the action is sent, the user has seen something
 * else. It also covers what is too long for the question, such as the last of many rows.
 */
function hashOfLoss({ target, input, present = {}, called, entered }: Prepared): string {
  const before = new Map(flattenFields(present).map(({ path, value }) => [path, value]))
  const lost = flattenFields(input).map(({ path }) => before.get(path))
  return createHash('sha256')
    .update(JSON.stringify([target, lost, entered ?? called]))
    .digest('hex')
}

/** For `catch`: undefined if what was to be changed can't be found any more. Any other failure is thrown again. */
function rethrowUnlessGone(error: unknown): undefined {
  if (!(error instanceof ExplainedError) || error.cause) throw error
}

/** Changes in the same account wait for each other, since many runs may write into the same document. */
function callService(
  settled: SettledAction,
  job: JobSoFar,
  signal: AbortSignal,
): Promise<Outcome | typeof CHANGED> {
  const call = () => callServiceNow(settled, job, signal)
  return settled.action.effect === 'reads' ? call() : unlessAborted(inLine(job.credentialId, call), signal)
}

async function callServiceNow(
  { action, chosen, goesOn, overwrites }: SettledAction,
  job: JobSoFar,
  signal: AbortSignal,
): Promise<Outcome | typeof CHANGED> {
  const { name, effect, input } = action
  const offer = findOperation(
    await askService(job, signal, () => loadService(job.platformId, name)),
    name,
    job,
  )
  // The answer can come days after the question, and rows have moved since.
  if (overwrites) {
    const foundNow = await lookUpTarget(offer, chosen, job, signal).catch(rethrowUnlessGone)
    if (!foundNow) return CHANGED
    const { addParents, ...others } = foundNow.present ?? {}
    // Questions that an earlier version has asked tell it by what they showed, and that wasn't the folder that a file leaves.
    const known = [foundNow, { ...foundNow, entered: undefined }, { ...foundNow, present: others }]
    const isSame = known.some(each => hashOfLoss({ ...each, input }) === overwrites)
    if (!isSame) return CHANGED
  }
  // Kaelo can have repeated in the request what somebody else has written.
  const isRepeated = getTask(job.taskId)?.meta.isFromOutside === true
  const isFromOutside = Boolean(job.input || job.origin) || hasRead(job) || isRepeated
  const sent = { count: 0 }
  const run = () =>
    withServiceToken(job.credentialId, token =>
      countingChanges(sent, () => offer.run(token, input, isFromOutside)).catch(error => {
        // With another token all of it would be done again, and a part of it twice.
        const isHalfDone = effect !== 'reads' && sent.count > 0 && isAccessRefused(error)
        throw isHalfDone ? new ExplainedError(messageOf(error), undefined, { cause: error }) : error
      }),
    )
  const reportedChange = reportingChange(
    run,
    action,
    job,
    data => data,
    () => sent.count > 0,
  )
  const request = effect === 'reads' ? run : reportedChange
  const data = withReadableTimes(
    await explainRefusal(job, sendAndNoteChange(action, job, signal, request, sent)),
  )
  const { id, incomplete } = (data ?? {}) as { readonly id?: string; readonly incomplete?: string }
  const [done = `“${actionNameForUser(action)}” has found nothing.`] =
    effect === 'reads' ? [] : changesMadeInTask(job.taskId).slice(-1)
  const answer = (typeof data === 'string' ? data : JSON.stringify(data, null, 2)) || done
  const createdId = offer.laterAs && !job.targetResourceId ? id : undefined
  return { name, effect, input: chosen, goesOn, answer, incomplete, createdId }
}

function nothingOfferedError(job: Job): ExplainedError {
  const { platformId, capabilityId } = job
  const service = nameOfPlace(job)
  // The server has been asked already, and no longer has this tool.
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

/** Waits for an answer. If the service refuses, the error names it and says what to do. */
async function explainRefusal<T>(job: Job, answer: Promise<T>): Promise<T> {
  try {
    return await answer
  } catch (error) {
    if (!(error instanceof HttpError)) throw error
    const reason = error.status === null ? error.sentence : reasonOfRefusal(error)
    const advice = error.status === 404 ? '. Check its name, and whether this account may see it.' : ''
    throw new ExplainedError(error.message, `Error from ${nameOfPlace(job)}: ${reason}${advice}`, {
      cause: error,
    })
  }
}

function findOperation({ operations }: Service, wanted: string, { platformId }: Job): Operation {
  const offer = operations.find(({ name }) => name === wanted)
  if (offer) return offer
  throw new ExplainedError(`Unknown capability: ${wanted} for ${platformId}`)
}

async function chooseOperation(
  service: Service,
  job: JobSoFar,
  signal: AbortSignal,
): Promise<ChosenOperation | null> {
  const { operations, byWords, writesInput } = service
  const { capabilityId, input: handedOver, done, misfilled } = job
  if (capabilityId) findOperation(service, capabilityId, job)
  let failure: unknown
  if (!writesInput?.(job)) {
    try {
      return await chooseAction(offersOpenTo(job, operations), job, signal)
    } catch (error) {
      const isUnable = error instanceof Unchosen && !canModelChooseTools(job)
      // What was handed over gets a new file where nobody has named one.
      const isForNew =
        error instanceof NothingFits &&
        writesInput !== undefined &&
        handedOver !== '' &&
        operations.some(({ laterAs }) => laterAs === capabilityId)
      if (done.length > 0 || misfilled || !(isUnable || isForNew)) throw error
      failure = error
    }
  }
  const found = byWords({ ...job, input: job.plain ?? job.input })
  const offer = found && findOperation(service, found.name, job)
  // Words alone are enough to look something up, but not to change anything.
  if (!offer || !(capabilityId || offer.effect === 'reads')) throw failure
  return { offer, input: found.input, goesOn: false }
}

/** Uses the target that the user has chosen, or that an earlier run has created. */
function withChosenTarget(
  chosen: ChosenOperation,
  { operations }: Service,
  { targetResourceId, capabilityId }: Job,
): ChosenOperation {
  if (!targetResourceId) return chosen
  const { laterAs } = chosen.offer
  const offer = operations.find(({ name }) => name === laterAs) ?? chosen.offer
  const { targetField = '', effect, name } = offer
  const isOther = effect === 'reads' && name !== capabilityId && chosen.input[targetField]
  if (!targetField || isOther) return { ...chosen, offer }
  return { ...chosen, offer, input: { ...chosen.input, [targetField]: targetResourceId } }
}
