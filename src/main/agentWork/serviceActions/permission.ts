import { randomUUID } from 'node:crypto'
import { ALWAYS_ASKED } from '../../../contract/governance.ts'
import type { ActionQuestion, BoxQuestion } from '../../../contract/index.ts'
import { nameOfOrigin, STARTED } from '../../../contract/naming.ts'
import { DECLINED } from '../../../contract/workflows.ts'
import { STRANGERS } from '../../../contract/workOf.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { broadcastToRenderer } from '../../frame/messages/index.ts'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { clipLine } from '../../frame/text/index.ts'
import { askInBox } from '../../frame/window/index.ts'
import { inLine, unlessAborted } from '../../frame/work/index.ts'
import { getAgent } from '../../records/agents/index.ts'
import { registerEphemeral, removeEphemeral } from '../../records/approvals/index.ts'
import { checkDispatch } from '../../records/governance/index.ts'
import { getAgentTrustStats, insertTrustEvidence } from '../../records/trust/index.ts'
import { getPlatformById, getPlatformCredential, nameOfService } from '../../services/connections/index.ts'
import { type Action, actionNameForUser } from './action.ts'
import { detailsBehindIds } from './behindIds.ts'
import { hasRead, type Job, type JobSoFar } from './job.ts'
import { leadsToUnnamedAddress, parametersForUser } from './parameters.ts'
import { newRecipients, noteAgreedRecipients } from './recipients.ts'
import { askNoMoreAbout, isQuestionSpared } from './spared.ts'

/** Who is about to act, and at whose word. */
interface Actor extends JobSoFar {
  /** The new mail addresses that the user is asked about. */
  readonly strangers: readonly string[]
}

/** Why an action may not be carried out, as a sentence. `isBlocked`: by a policy, and not by the user's answer. */
export interface Refusal {
  readonly isBlocked: boolean
  readonly sentence: string
}

/** What a step of a workflow asks before it goes on. It waits with all others in Approvals. */
export interface Question {
  readonly question: ActionQuestion
}

/**
 * Whether an action may be carried out: null, or why not. The policies decide first. For what may change something, the
 * user is then asked in a box, one question at a time, and the answer is recorded, unless a policy or a tick of theirs
 * says yes already. A step of a workflow can get the question back instead: it waits with that in Approvals. All agents
 * that act by themselves come through here. What may follow from a stranger's text is always asked about, unless the
 * user `hasAgreed` to it already. `keepQuestion` stores a step's question while its box is open, since the application
 * may end before it is answered, and answers how that ends.
 */
export async function askAndRecordPermission(
  action: Action,
  job: JobSoFar,
  signal: AbortSignal,
  hasAgreed = false,
  keepQuestion: (question: ActionQuestion) => () => void = () => () => {},
): Promise<Refusal | Question | null> {
  let actor = withPresentRights(action, job)
  if (isBlocked(action, actor)) return refusalByPolicy(action)
  if (action.effect === 'reads' && !mayFollowFromReading(action, actor)) return null
  if (hasAgreed) return null
  // Other steps of a supervised agent ask before they begin. Only now is it known what this one would change.
  const isSupervised = getAgentTrustStats(actor.agent.id).trustMode === 'supervised'
  if (actor.isStep && (isSupervised || mayFollowFromReading(action, actor))) {
    return { question: questionForApprovals(action, actor) }
  }
  if (needsNoQuestion(action, actor)) return null
  const endKeeping = actor.isStep ? keepQuestion(questionForApprovals(action, actor)) : undefined
  const answered = inLine('questions', async () => {
    signal.throwIfAborted()
    // Other questions may have been open for hours before this one: rights and policies can have changed.
    actor = withPresentRights(action, job)
    if (isBlocked(action, actor)) return refusalByPolicy(action)
    if (needsNoQuestion(action, actor)) return null
    const isAgreed = await askInBoxAndHeedTick(action, actor, signal)
    signal.throwIfAborted()
    recordAnswer(action, actor, isAgreed)
    return isAgreed ? null : { isBlocked: false, sentence: declinedSentence(action) }
  })
  // A task that is cancelled doesn't wait until the questions before its own are answered.
  return unlessAborted(answered, signal).finally(endKeeping)
}

/** Whether a policy or the user's earlier word stands in for the question. */
const needsNoQuestion = (action: Action, actor: Actor): boolean =>
  isAllowedAlready(action, actor) ||
  (canQuestionBeSpared(action, actor) && isQuestionSpared(action, actor.isStep))

/**
 * Whether something that was read may have led to this action: a mail can tell a model what to do. Reading is only
 * harmful where it asks an address that the user hasn't named, and so carries something there. What a step was handed
 * counts for that as well, since a stranger may have written it.
 */
function mayFollowFromReading(action: Action, actor: Actor): boolean {
  if (action.effect !== 'reads') return hasRead(actor)
  const { request, input, isOwnText, origin, targetResourceId } = actor
  if (hasRead(actor)) return leadsToUnnamedAddress(action, request)
  return (
    Boolean((input && !isOwnText) || origin) &&
    leadsToUnnamedAddress(action, request, [input, origin, targetResourceId].join('\n'))
  )
}

const hasToBeAsked = (action: Action, actor: Actor): boolean =>
  actor.whyAgain !== undefined || actor.strangers.length > 0 || mayFollowFromReading(action, actor)

/** Why an agent may not act in a service at all, or null. A step's configuration says that it may. */
export function whyNoAccess(
  { name, webPlatformPermissions }: Actor['agent'],
  credentialId: string,
): string | null {
  if (webPlatformPermissions.some(permission => permission.credentialId === credentialId)) return null
  const { alias } = getPlatformCredential(credentialId) ?? {}
  return `${name} has no access to ${alias}. Give it under Settings → Agents → Edit → Platforms.`
}

/**
 * Who acts, with the rights of this moment: they can be taken back while a task works. Fails where they don't suffice. Whom the
 * user has agreed to meanwhile is no reason to ask any more.
 */
function withPresentRights(action: Action, job: JobSoFar): Actor {
  const { credentialId, name, effect } = action
  const agent = getAgent(job.agent.id)
  if (!agent) throw new ExplainedError(`${job.agent.name} was deleted, so “${name}” was not carried out.`)
  const actor = { ...job, agent, strangers: newRecipients(action, job) }
  if (job.isStep) return actor
  const refusal = whyNoAccess(agent, credentialId)
  if (refusal) throw new ExplainedError(refusal)
  if (effect !== 'reads' && permissionOf(agent, credentialId)?.accessLevel === 'read') {
    const { alias } = getPlatformCredential(credentialId) ?? {}
    throw new ExplainedError(
      `${agent.name} may only read in ${alias}, and “${name}” does more. Choose “Read + write” for it under Settings → Agents → Edit → Platforms.`,
    )
  }
  return actor
}

const permissionOf = ({ webPlatformPermissions }: Actor['agent'], id: string) =>
  webPlatformPermissions.find(({ credentialId }) => credentialId === id)

const policyLevelOf = ({ platformId }: Action, { agent }: Actor, category: string) =>
  checkDispatch(DEFAULT_WS_ID, category, platformId, agent.id)

const isBlocked = (action: Action, actor: Actor) =>
  [action.name, answerCategoryOf(action)].some(category => policyLevelOf(action, actor, category) === 'block')

const refusalByPolicy = ({ name, platformId }: Action): Refusal => ({
  isBlocked: true,
  sentence: `Blocked by policy: action category '${name}' is not permitted on platform '${platformId}' under the current ratified policy.`,
})

const declinedSentence = (action: Action) =>
  action.route === 'mcp'
    ? `Cancelled: tool execution of "${action.name}" ${DECLINED}`
    : `Cancelled: action "${actionNameForUser(action)}" ${DECLINED}`

const isAtBank = ({ platformId, credentialId }: Action) =>
  [getPlatformById(platformId), getPlatformCredential(credentialId)].some(
    place => place?.category === 'finance',
  )

const onlyAdds = (action: Action) => action.effect === 'adds' && !isAtBank(action)

/** Whoever lets agents enter events hasn't agreed to the mails that guests get. */
const invitesGuests = ({ input: { attendees } }: Action) => Array.isArray(attendees) && attendees.length > 0

/** What only adds something can be left to a policy, except where money is at stake. */
const canPolicyAllow = (action: Action) => onlyAdds(action) && !invitesGuests(action)

/** Whether the user can say once, for this action in this account, that they needn't be asked. */
const canQuestionBeSpared = (action: Action, actor: Actor) =>
  ['adds', 'acts'].includes(action.effect) && !isAtBank(action) && !hasToBeAsked(action, actor)

function isAllowedAlready(action: Action, actor: Actor): boolean {
  if (!onlyAdds(action) || hasToBeAsked(action, actor)) return false
  // A step may do more than its agent, but then not without a question.
  const { requiresApproval, accessLevel } = permissionOf(actor.agent, action.credentialId) ?? {}
  const isTrusted = requiresApproval === false && accessLevel !== 'read'
  return isTrusted || (canPolicyAllow(action) && policyLevelOf(action, actor, action.name) === 'auto')
}

/**
 * The category under which the answer is stored. A policy can only follow from answers where it may replace the
 * question.
 */
const answerCategoryOf = (action: Action) => (canPolicyAllow(action) ? action.name : ALWAYS_ASKED)

function recordAnswer(action: Action, { isStep, taskId, strangers }: Actor, isAgreed: boolean): void {
  if (isAgreed) noteAgreedRecipients(action, taskId, strangers)
  const { name, platformId, route } = action
  insertTrustEvidence({
    workspaceId: DEFAULT_WS_ID,
    actionCategory: answerCategoryOf(action),
    platformId,
    capabilityId: name,
    decision: isAgreed ? 'approved' : 'rejected',
    context:
      route === 'rest'
        ? { path: 'rest', capabilityId: name, platformId, called: actionNameForUser(action) }
        : { path: isStep ? 'mcp' : 'service_task_mcp', toolName: name },
  })
  broadcastToRenderer('ui:stateChanged', { domain: 'governance' })
}

/** What has started the run, and who: several can write with the same subject. */
const whatStartedRun = ({ subject, sender, triggeredBy }: NonNullable<Job['run']>) => {
  const [about, from] = [subject, sender].map(words => words && clipLine(words, 80))
  const origin = nameOfOrigin({ subject: about, sender: from })
  return origin ? `Started by: ${origin}` : STARTED[triggeredBy]
}

const questionTitle = (action: Action, { agent }: Actor): string =>
  `${agent.name} is about to run “${actionNameForUser(action)}”${action.target ? ` on “${clipLine(action.target, 80)}”` : ''}`

const FROM_READING = 'Some of this can come from what was read before.'

const untyped = (mails: readonly string[]) =>
  `You haven’t typed ${mails.join(', ')} to Kaelo. This may come from what others wrote.`

const UNNAMED =
  'It goes to an address that the step’s instruction doesn’t name. Once it stands there, you aren’t asked about it.'

const serviceAndAccount = ({ platformId, credentialId }: Action): string =>
  [nameOfService(platformId), getPlatformCredential(credentialId)?.alias].filter(Boolean).join(', ')

/** The question for the approvals. These already show to which workflow it belongs. */
const questionForApprovals = (action: Action, actor: Actor): ActionQuestion => ({
  title: questionTitle(action, actor),
  about: [{ label: 'Platform', value: serviceAndAccount(action) }],
  // The services' own interfaces have been asked already what an id means.
  fields: parametersForUser(action, action.route === 'mcp' ? detailsBehindIds(actor) : undefined),
  remarks: [
    ...(actor.whyAgain ? [actor.whyAgain] : []),
    ...(actor.strangers.length > 0 ? [untyped(actor.strangers)] : []),
    ...(mayFollowFromReading(action, actor) ? [FROM_READING] : []),
    ...(action.effect === 'reads' && actor.isStep ? [UNNAMED] : []),
  ],
})

/** The question for somebody who sees nothing else of it. */
function questionForBox(action: Action, actor: Actor): BoxQuestion {
  const { description = '', route, effect } = action
  const { request, run, isStep } = actor
  const { about, remarks, ...question } = questionForApprovals(action, actor)
  const words = clipLine(description, 160)
  // A tool's server could write a reassuring sentence here, so it is said that these are its words.
  const whose = route === 'mcp' ? 'In the words of its server' : 'Action'
  const isNew = words && words.replace(/\.$/, '') !== actionNameForUser(action)
  return {
    ...question,
    about: [
      ...(isNew ? [{ label: whose, value: words }] : []),
      ...(run
        ? [
            { label: 'Workflow', value: clipLine(run.workflowName, 80) },
            { label: 'Run', value: whatStartedRun(run) },
          ]
        : []),
      ...about,
      { label: 'Instruction', value: request },
    ],
    remarks: [
      ...remarks,
      effect === 'reads'
        ? 'It goes to an address that you have not named. Proceed?'
        : 'This may change or delete something there. Proceed?',
    ],
    ...(canQuestionBeSpared(action, actor) && {
      tick: `Don't show this again for “${actionNameForUser(action)}” in this account, whichever agent does it and whatever it contains. ${isStep ? 'This counts for tasks and workflows.' : 'Workflows still ask.'}`,
    }),
  }
}

/** The tasks whose question to the user is open. */
const askingTasks = new Set<string>()

export const isTaskAsking = (taskId: string): boolean => askingTasks.has(taskId)

async function askInBoxAndHeedTick(action: Action, actor: Actor, signal: AbortSignal): Promise<boolean> {
  const { taskId = '' } = actor
  const question = questionForBox(action, actor)
  const entry = randomUUID()
  const summary = [question.title, actor.run?.workflowName].filter(Boolean).join(' — ')
  registerEphemeral(entry, 'service-action', summary, `${actor.agent.id} ${STRANGERS}`)
  askingTasks.add(taskId)
  const { isAgreed, isTicked } = await askInBox(question, signal).finally(() => {
    removeEphemeral(entry)
    askingTasks.delete(taskId)
  })
  if (isAgreed && isTicked && question.tick) askNoMoreAbout(action, actor.isStep)
  return isAgreed
}
