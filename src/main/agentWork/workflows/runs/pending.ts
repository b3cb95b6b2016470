import { isDeepStrictEqual } from 'node:util'
import type {
  StepPatch,
  Task,
  TrustEvidence,
  WorkflowPendingItem,
  WorkflowStep,
} from '../../../../contract/index.ts'
import { inputOf, requestOf } from '../../../../contract/tasks.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { DEFAULT_WS_ID, db } from '../../../frame/storage/index.ts'
import { expectWork } from '../../../frame/work/index.ts'
import { getAgent } from '../../../records/agents/index.ts'
import { getTask, getWorkflowRunTasks } from '../../../records/tasks/index.ts'
import { insertTrustEvidence } from '../../../records/trust/index.ts'
import { getWorkflowStep, updateWorkflowStep } from '../store/steps.ts'
import { type ApprovalResolution, resolvePendingApproval } from './answers.ts'
import { whatStepHasLost } from './lacks.ts'
import { liveRuns, liveRunsOf, type Run, tellWindows } from './live.ts'
import { matchTaskToStep } from './newJob.ts'
import { labelsOf, nameOfStep, resolveDecisionBranch, stepOfTask } from './plan.ts'

const itemOf = (run: Run, task: Task) => ({
  taskId: task.id,
  runId: run.id,
  stepId: stepOfTask(run.plan, task)?.id ?? '',
  stepOrder: task.workflowStepOrder ?? 0,
  agentName: task.agentName,
  origin: run.origin,
  request: requestOf(task),
  corrected: task.meta.step?.corrected ?? 0,
})

/** A step that waits to begin, as windows show it. */
export const pendingApprovalOf = (run: Run, task: Task) =>
  ({ ...itemOf(run, task), kind: 'approval', question: task.meta.asks }) as const

/** A decision that waits to be confirmed. */
export function pendingDecisionOf(run: Run, task: Task) {
  const step = stepOfTask(run.plan, task)
  const availableBranches = step ? labelsOf(run.plan, step) : []
  const agentBranch = task.meta.step?.branch ?? ''
  return { ...itemOf(run, task), kind: 'decision', agentBranch, availableBranches } as const
}

/** What waits for the user in a run. */
export function getActivePending(runId: string): WorkflowPendingItem[] {
  const run = liveRuns.get(runId)
  if (!run) return []
  return getWorkflowRunTasks(runId, 'paused_approval', 'paused_decision').map(task =>
    task.status === 'paused_approval' ? pendingApprovalOf(run, task) : pendingDecisionOf(run, task),
  )
}

/** A waiting step, with what is needed to talk about it. */
export type WaitingStep = WorkflowPendingItem & {
  readonly name: string
  readonly agentId: string
}

/** What waits for the user in all runs of a workflow. */
export const listWaitingSteps = (workflowId: string): WaitingStep[] =>
  liveRunsOf(workflowId).flatMap(run =>
    getActivePending(run.id).flatMap(item => {
      const step = getWorkflowStep(item.stepId)
      return step ? [{ ...item, name: nameOfStep(step), agentId: step.agentId }] : []
    }),
  )

const DECISIONS: Readonly<Record<ApprovalResolution['kind'], TrustEvidence['decision']>> = {
  approve: 'approved',
  skip: 'skipped',
  cancel: 'rejected',
  override: 'overridden',
}

/** Why a step that waits can't be approved as it stands. */
export function whyStuck(taskId: string): string | null {
  const task = getTask(taskId)
  const run = liveRuns.get(task?.workflowRunId ?? '')
  if (!run || !task) return null
  if (task.status === 'paused_decision') {
    const { agentBranch, availableBranches } = pendingDecisionOf(run, task)
    return resolveDecisionBranch(agentBranch, availableBranches)
      ? null
      : noBranch(agentBranch, availableBranches)
  }
  const step = task.status === 'paused_approval' && stepOfTask(run.plan, task)
  const lost = step && whatStepHasLost(step, task)
  return lost ? `${lost}, so this step can’t be done. Choose another one in its settings, or skip it.` : null
}

const noBranch = (named: string, branches: readonly string[]) =>
  `This decision has no branch “${named}”. Choose one of these: ${branches.join(', ')}.`

/** Approves a step. `corrected` tells which version of it the user has seen. */
export function approveWaitingStep(taskId: string, corrected?: number): boolean {
  const stuck = whyStuck(taskId)
  if (stuck) throw new ExplainedError(stuck)
  const now = getTask(taskId)?.meta.step?.corrected ?? 0
  if (corrected !== undefined && corrected !== now) {
    throw new ExplainedError('This step was changed meanwhile. Read what it does now, then approve it.')
  }
  return answerWaitingStep(taskId, { kind: 'approve' })
}

/** Notes what the user has decided, and has the run go on with it. Answers whether the task waited for that. */
export function answerWaitingStep(taskId: string, resolution: ApprovalResolution): boolean {
  // If nothing can begin now, the step would fail. So it goes on waiting.
  expectWork()
  const { kind, ...details } = resolution
  insertTrustEvidence({
    workspaceId: DEFAULT_WS_ID,
    actionCategory: 'workflow_step_approval',
    decision: DECISIONS[kind],
    context: { taskId, ...details },
  })
  return resolvePendingApproval(taskId, resolution)
}

/** Sends a run another way than its agent has chosen. */
export function overrideBranch(taskId: string, named: string): boolean {
  const runId = getTask(taskId)?.workflowRunId ?? ''
  const item = getActivePending(runId).find(pending => pending.taskId === taskId)
  if (item?.kind !== 'decision') return answerWaitingStep(taskId, { kind: 'override', branch: named })
  const branch = resolveDecisionBranch(named, item.availableBranches)
  if (branch) return answerWaitingStep(taskId, { kind: 'override', branch })
  throw new ExplainedError(noBranch(named, item.availableBranches))
}

/** The fields that decide what a step does. */
const WORK = ['instructionTemplate', 'agentId', 'outputType', 'stepConfig'] as const

/** Stores what the user has changed in a step, and corrects with it what waits there for their approval. */
export function saveStep(id: string, patch: StepPatch): WorkflowStep | null {
  const { step, told } = db.transaction(() => {
    const before = getWorkflowStep(id)
    const step = updateWorkflowStep(id, patch)
    const changed = WORK.filter(field => !isDeepStrictEqual(before?.[field], step?.[field]))
    const concerned = step && changed.length > 0 ? liveRunsOf(step.workflowId) : []
    // If only the agent has changed, the question stays the same but for its name.
    const isOther = changed.some(field => field !== 'agentId')
    return { step, told: concerned.flatMap(run => (step ? correct(run, step, isOther) : [])) }
  })
  for (const tellIt of told) tellIt()
  return step
}

/** Changes the task of a step that waits for approval. Answers functions that tell the windows. */
function correct(run: Run, step: WorkflowStep, isOther: boolean): (() => void)[] {
  const waiting = getTask(run.tasks.get(step.id) ?? '')
  if (waiting?.status !== 'paused_approval') return []
  const { agentId: id, agentName: name, agentColor: color } = waiting
  const agent = getAgent(step.agentId) ?? { id, name, color }
  // It begins with the name of who is about to act.
  const { asks: asked } = waiting.meta
  const title = asked?.title.replace(name, () => agent.name)
  const asks = isOther || !asked || !title ? undefined : { ...asked, title }
  const meta = { ...waiting.meta, asks }
  const { isFromOutside = false, corrected = 0, plain, original, brokenOff } = meta.step ?? {}
  const handoff = { text: inputOf(waiting), isFromOutside, plain, original, brokenOff }
  const task = matchTaskToStep(run, step, agent, { ...waiting, meta }, handoff, { corrected: corrected + 1 })
  return [() => tellWindows(run, { type: 'stepCorrected', ...pendingApprovalOf(run, task) })]
}
