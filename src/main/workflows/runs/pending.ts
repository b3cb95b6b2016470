import type { TrustEvidence, WorkflowPendingItem } from '../../../contract/index.ts'
import { requestOf } from '../../../contract/tasks.ts'
import { ExplainedError } from '../../errors/index.ts'
import { DEFAULT_WS_ID } from '../../storage/index.ts'
import { getTask, getWorkflowRunTasks } from '../../tasks/index.ts'
import { insertTrustEvidence } from '../../trust/index.ts'
import { type ApprovalResolution, resolvePendingApproval } from './answers.ts'
import { whatIsLost } from './lacks.ts'
import { liveRuns } from './live.ts'
import { labelsOf, nameOf, resolveDecisionBranch, stepOfTask } from './plan.ts'

/** What waits for the user in a run. */
export function getActivePending(runId: string): WorkflowPendingItem[] {
  const run = liveRuns.get(runId)
  if (!run) return []
  return getWorkflowRunTasks(runId, 'paused_approval', 'paused_decision').map(task => {
    const { id: taskId, agentName, status, meta, workflowStepOrder } = task
    const item = { taskId, runId, stepOrder: workflowStepOrder ?? 0, agentName, origin: run.origin }
    if (status === 'paused_approval') return { ...item, kind: 'approval', question: meta.asks }
    const step = stepOfTask(run.plan, task)
    const availableBranches = step ? labelsOf(run.plan, step) : []
    return { ...item, kind: 'decision', agentBranch: meta.step?.branch ?? '', availableBranches }
  })
}

/** A step that waits, as one speaks of it. */
export type WaitingStep = WorkflowPendingItem & {
  readonly name: string
  /** What it was told to do, or is about to do in a service. */
  readonly request: string
}

/** What waits for the user in all runs of a workflow. */
export const listWaitingSteps = (workflowId: string): WaitingStep[] =>
  [...liveRuns.values()]
    .filter(run => run.workflowId === workflowId)
    .flatMap(run =>
      getActivePending(run.id).flatMap(item => {
        const task = getTask(item.taskId)
        const step = task && stepOfTask(run.plan, task)
        return step ? [{ ...item, name: nameOf(step), request: task.meta.asks ?? requestOf(task) }] : []
      }),
    )

const DECISIONS: Readonly<Record<ApprovalResolution['kind'], TrustEvidence['decision']>> = {
  approve: 'approved',
  skip: 'skipped',
  cancel: 'rejected',
  override: 'overridden',
}

/** Why a step that waits can't be done any more. A run does its steps as they were when it began. */
export function whyStuck(taskId: string): string | null {
  const task = getTask(taskId)
  const run = liveRuns.get(task?.workflowRunId ?? '')
  if (!run || task?.status !== 'paused_approval') return null
  const step = stepOfTask(run.plan, task)
  const lost = step && whatIsLost(step, task)
  return lost ? `${lost}, so this step can’t be done. Skip it, or cancel its run in the workflow.` : null
}

/** Notes what the user has decided, and has the run go on with it. Answers whether the task waited for that. */
export function answer(taskId: string, resolution: ApprovalResolution): boolean {
  const { kind, ...details } = resolution
  const stuck = kind === 'approve' && whyStuck(taskId)
  if (stuck) throw new ExplainedError(stuck)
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
  if (item?.kind !== 'decision') return answer(taskId, { kind: 'override', branch: named })
  const branch = resolveDecisionBranch(named, item.availableBranches)
  if (branch) return answer(taskId, { kind: 'override', branch })
  throw new ExplainedError(
    `This decision has no branch “${named}”. Choose one of these: ${item.availableBranches.join(', ')}.`,
  )
}
