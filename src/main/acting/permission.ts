import { randomUUID } from 'node:crypto'
import { ALWAYS_ASKED, NO_QUESTIONS } from '../../contract/governance.ts'
import type { Agent } from '../../contract/index.ts'
import { STARTED } from '../../contract/naming.ts'
import { registerEphemeral, removeEphemeral } from '../approvals/index.ts'
import { getPlatformById, getPlatformCredential, nameOfService } from '../connections/index.ts'
import { ExplainedError } from '../errors/index.ts'
import { checkDispatch } from '../governance/index.ts'
import { broadcastToRenderer } from '../messages/index.ts'
import { DEFAULT_WS_ID, getAppPref, setAppPref } from '../storage/index.ts'
import { clipLine } from '../text/index.ts'
import { insertTrustEvidence } from '../trust/index.ts'
import { askUser } from '../window/index.ts'
import { inLine } from '../work/index.ts'
import { type Action, wordsInName } from './action.ts'
import type { Job } from './job.ts'
import { fieldsIn, parametersOf } from './parameters.ts'

/** Who is about to act, and at whose word. */
type Actor = Pick<Job, 'request' | 'isStep' | 'run'> & {
  readonly agent: Pick<Agent, 'id' | 'name' | 'webPlatformPermissions'>
}

/** Why an action may not be carried out, as a sentence. `isBlocked`: by a policy, and not by the user's answer. */
export interface Refusal {
  readonly isBlocked: boolean
  readonly sentence: string
}

/**
 * Whether an action may be carried out: null, or why not. The policies decide, and for whatever may change something the
 * user, who is asked one question at a time. Agents that act by themselves all come through here.
 */
export async function refusalOf(action: Action, actor: Actor, signal: AbortSignal): Promise<Refusal | null> {
  if (isBlocked(action, actor)) return blocked(action)
  if (action.effect === 'reads') return null
  if (!actor.isStep) requireWriting(action, actor)
  return inLine('questions', async () => {
    signal.throwIfAborted()
    // Much can have changed while other questions were open.
    if (isBlocked(action, actor)) return blocked(action)
    if (isAutomatic(action, actor) || (canBeSpared(action) && getAppPref(NO_QUESTIONS) === '1')) return null
    const isAgreed = await ask(action, actor, signal)
    signal.throwIfAborted()
    recordAnswer(action, actor, isAgreed)
    return isAgreed ? null : { isBlocked: false, sentence: declined(action) }
  })
}

/** Why an agent may not act in a service at all, or null. A step's configuration says that it may. */
export function whyNoAccess({ name, webPlatformPermissions }: Agent, credentialId: string): string | null {
  if (webPlatformPermissions.some(permission => permission.credentialId === credentialId)) return null
  const { alias } = getPlatformCredential(credentialId) ?? {}
  return `${name} has no access to ${alias}. Give it under Settings → Agents → Edit → Platforms.`
}

function requireWriting({ credentialId, name }: Action, { agent }: Actor): void {
  if (permissionOf(agent, credentialId)?.accessLevel !== 'read') return
  const { alias } = getPlatformCredential(credentialId) ?? {}
  throw new ExplainedError(
    `${agent.name} may only read in ${alias}, and “${name}” does more. Choose “Read + write” for it under Settings → Agents → Edit → Platforms.`,
  )
}

const permissionOf = ({ webPlatformPermissions }: Actor['agent'], id: string) =>
  webPlatformPermissions.find(({ credentialId }) => credentialId === id)

const levelOf = ({ platformId }: Action, { agent }: Actor, category: string) =>
  checkDispatch(DEFAULT_WS_ID, category, platformId, agent.id)

const isBlocked = (action: Action, actor: Actor) =>
  [action.name, categoryOf(action)].some(category => levelOf(action, actor, category) === 'block')

const blocked = ({ name, platformId }: Action): Refusal => ({
  isBlocked: true,
  sentence: `Blocked by policy: action category '${name}' is not permitted on platform '${platformId}' under the current ratified policy.`,
})

const declined = ({ name, route }: Action) =>
  route === 'mcp'
    ? `Cancelled: tool execution of "${name}" was declined by the user.`
    : `Cancelled: action "${name}" was declined by the user.`

const isAtBank = ({ platformId, credentialId }: Action) =>
  [getPlatformById(platformId), getPlatformCredential(credentialId)].some(
    place => place?.category === 'finance',
  )

/** What only adds something can be left to a policy, except where money is at stake. */
const canBeAutomatic = (action: Action) => action.effect === 'adds' && !isAtBank(action)

const PAYS =
  /^(bid|buy|charge|checkout|deposit|donate|donation|fund|invoice|money|order|pay|payment|payout|purchase|refund|reimburse|remit|subscribe|subscription|tip|trade|transaction|transfer|withdraw|withdrawal)s?$/
const MONEY = /^(amount|currency|iban|payee|payment|price)s?$/

/** The same in other languages, in which tools and their fields have names as well. Endings vary, and words are joined. */
const MONEY_ELSEWHERE =
  /zahl(?:en|ung)|ueberweis|überweis|kaufen|bestell|rechnung|(?<!su)spende|erstatt|abonn|betrag|preis|waehrung|währung|geld|pag(?:ar|o|amento|os)(?![a-z])|compra|transferir|transferencia|factura|fatura|dinero|dinheiro|importe(?![dr])|monto|precio(?!us)|preço|achat|acheter|virement|paiement|payer|(?<!u)facture|montant|bonifico|acquist|importo|prezzo|支払|振込|送金|購入|注文|決済|請求|返金|金額|価格|دفع|شراء|تحويل|مبلغ/iu

/** Whether the user can say once for all services that they needn't be asked. Money moves in some that are no bank, too. */
const canBeSpared = (action: Action) =>
  action.effect !== 'overwrites' &&
  !isAtBank(action) &&
  !wordsInName(action.name).some(word => PAYS.test(word)) &&
  !fieldsIn(action.input).some(({ path }) => wordsInName(path).some(word => MONEY.test(word))) &&
  ![action.name, ...fieldsIn(action.input).map(({ path }) => path)].some(name => MONEY_ELSEWHERE.test(name))

function isAutomatic(action: Action, actor: Actor): boolean {
  if (!canBeAutomatic(action)) return false
  const isTrusted = permissionOf(actor.agent, action.credentialId)?.requiresApproval === false
  return isTrusted || levelOf(action, actor, action.name) === 'auto'
}

/** Under which category the answer counts: a policy can come of answers only where it could skip the question. */
const categoryOf = (action: Action) => (canBeAutomatic(action) ? action.name : ALWAYS_ASKED)

function recordAnswer(action: Action, { isStep }: Actor, isAgreed: boolean): void {
  const { name, platformId, route } = action
  insertTrustEvidence({
    workspaceId: DEFAULT_WS_ID,
    actionCategory: categoryOf(action),
    platformId,
    capabilityId: name,
    decision: isAgreed ? 'approved' : 'rejected',
    context:
      route === 'rest'
        ? { path: 'rest', capabilityId: name, platformId }
        : { path: isStep ? 'mcp' : 'service_task_mcp', toolName: name },
  })
  broadcastToRenderer('ui:stateChanged', { domain: 'governance' })
}

const PROCEED = 0
const CANCEL = 1

/** A subject is a stranger's words. */
const startOf = ({ subject, triggeredBy }: NonNullable<Job['run']>) =>
  subject ? `Started by: “${clipLine(subject, 80)}”` : STARTED[triggeredBy]

async function ask(action: Action, { agent, request, run }: Actor, signal: AbortSignal): Promise<boolean> {
  const { name, description = '', target, platformId, credentialId, input, route } = action
  const about = clipLine(description, 160)
  const alias = getPlatformCredential(credentialId)?.alias
  const options = {
    type: 'warning' as const,
    title: 'Confirm Action',
    message: `${agent.name} is about to run “${clipLine(name, 80)}”${target ? ` on “${clipLine(target, 80)}”` : ''}`,
    detail: [
      // A server of tools could put a reassuring sentence there, which must not pass for ours.
      ...(about ? [route === 'mcp' ? `In the words of its server: “${about}”` : about, ''] : []),
      ...(run ? [`Workflow: ${clipLine(run.workflowName, 80)}`, startOf(run)] : []),
      `Platform: ${[nameOfService(platformId), alias].filter(Boolean).join(', ')}`,
      `Instruction: ${clipLine(request, 200)}`,
      'Parameters:',
      ...parametersOf(input),
      '',
      'This may change or delete something there. Proceed?',
    ].join('\n'),
    buttons: ['Proceed', 'Cancel'],
    defaultId: CANCEL,
    cancelId: CANCEL,
    noLink: true,
    ...(canBeSpared(action) && { checkboxLabel: "Don't show this again for any agent" }),
    signal,
  }
  const entry = randomUUID()
  registerEphemeral(entry, 'service-action', [options.message, run?.workflowName].filter(Boolean).join(' — '))
  const { response, checkboxChecked } = await askUser(options).finally(() => removeEphemeral(entry))
  const isAgreed = response === PROCEED
  if (isAgreed && checkboxChecked && canBeSpared(action)) setAppPref(NO_QUESTIONS, '1')
  return isAgreed
}
