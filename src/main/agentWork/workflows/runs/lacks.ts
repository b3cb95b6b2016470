import type { Task, WorkflowStep } from '../../../../contract/index.ts'
import { getAgent } from '../../../records/agents/index.ts'
import { getMcpEndpointsForCredential, getPlatformCredential } from '../../../services/connections/index.ts'
import { listWorkflowEdges } from '../store/edges.ts'
import { getWorkflowSteps, listStepsInNeed } from '../store/steps.ts'
import { getWorkflow, listWorkflows } from '../store/workflows.ts'
import { detectCycles, nameOfStep, planOf, stepById } from './plan.ts'

export const noAgentSentence = (step: WorkflowStep): string =>
  `The step “${nameOfStep(step)}” has no agent. Choose one in its settings.`

export const noConnectionSentence = (step: WorkflowStep): string =>
  `The connection with which the step “${nameOfStep(step)}” acts was removed. Choose another one in its settings.`

const NOTHING_BEGINS =
  'No step is connected to the trigger, so nothing would be done. Draw a line from it to the first step.'

/** Why no run of a workflow can begin, and what its user can do: null where each step has what it needs. */
export function whatWorkflowLacks(workflowId: string): string | null {
  const steps = getWorkflowSteps(workflowId)
  const plan = planOf(steps, listWorkflowEdges(workflowId, steps))
  if (steps.length > 0 && plan.steps.length === 0) return findCircle(workflowId) ?? NOTHING_BEGINS
  const step = listStepsInNeed(workflowId).find(({ id }) => stepById(plan, id))
  if (!step) return null
  if (!getAgent(step.agentId)) return noAgentSentence(step)
  return noConnectionSentence(step)
}

/** As `whatWorkflowLacks`, for what isn't to start by itself either: nobody is there when each of its runs fails. */
export function findLackOrCircle(workflowId: string): string | null {
  const circle = findCircle(workflowId)
  if (circle)
    return `${circle}. No run of it can begin: take away the way that leads back, or draw a line to the one of these steps that comes first.`
  return whatWorkflowLacks(workflowId) ?? findEndedSignIn(workflowId)
}

/**
 * A run would be paid for up to the step whose account no longer lets it in. The account that is watched itself is left out: it
 * starts nothing until it answers, and then all is well again.
 */
function findEndedSignIn(workflowId: string): string | null {
  const [step] = stepsWithoutSignIn(workflowId)
  return step
    ? `“${getPlatformCredential(accountOf(step))?.alias}”, with which the step “${nameOfStep(step)}” acts, no longer lets DuvevOV in. Sign in again under Settings → Connections.`
    : null
}

/** The accounts for which workflows wait. */
export const listEndedAccounts = (): string[] => [
  ...new Set(
    listWorkflows()
      .filter(({ status }) => status === 'active')
      .flatMap(({ id }) => stepsWithoutSignIn(id).map(accountOf)),
  ),
]

const accountOf = ({ outputType, stepConfig }: WorkflowStep): string =>
  (outputType === 'PlatformAction' && stepConfig?.platformCredentialId) || ''

function stepsWithoutSignIn(workflowId: string): WorkflowStep[] {
  const { triggerType, connectorAccountId } = getWorkflow(workflowId) ?? {}
  const watched = triggerType === 'external_event' ? connectorAccountId : null
  const steps = getWorkflowSteps(workflowId)
  const plan = planOf(steps, listWorkflowEdges(workflowId, steps))
  return plan.steps.filter(step => accountOf(step) !== watched && hasSignInEnded(accountOf(step)))
}

/** At an MCP server, the refusal of a single tool can count for the whole account. */
function hasSignInEnded(id: string): boolean {
  const { isValid, authType } = getPlatformCredential(id) ?? {}
  const isOnServer =
    authType === 'mcp' || getMcpEndpointsForCredential(id).some(({ mcpVerifiedAt }) => mcpVerifiedAt)
  return isValid === false && !isOnServer
}

export function findCircle(workflowId: string): string | null {
  const steps = getWorkflowSteps(workflowId)
  return detectCycles({ steps, edges: listWorkflowEdges(workflowId, steps) })
}

/** What a step of a run under way has lost since that began. */
export function whatStepHasLost({ agentId, outputType, stepConfig }: WorkflowStep, { agentName }: Task) {
  if (!getAgent(agentId)) return `${agentName} was deleted`
  const account = outputType === 'PlatformAction' && stepConfig?.platformCredentialId
  return account && !getPlatformCredential(account) ? 'The connection that it needs was removed' : null
}
