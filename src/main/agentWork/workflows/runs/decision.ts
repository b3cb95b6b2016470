import type { StepEdge, Task, TaskMeta, TaskPatch, WorkflowStep } from '../../../../contract/index.ts'
import { inputOf, requestOf } from '../../../../contract/tasks.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { firstPart } from '../../../frame/text/index.ts'
import { getWorkflowRunTasks, updateTask } from '../../../records/tasks/index.ts'
import { getAgentTrustStats, recordTaskOutcome } from '../../../records/trust/index.ts'
import { endWriting } from '../../dispatch/index.ts'
import { correctTaskNote } from '../../memory/index.ts'
import { withoutScope } from '../../skills/index.ts'
import { updateWorkflowRun } from '../store/runs.ts'
import { answerTo, RunCancelled } from './answers.ts'
import { labelledOutput } from './instruction.ts'
import { type Run, tellWindows } from './live.ts'
import { pendingDecisionOf } from './pending.ts'
import { edgesFrom, labelsOf, nameOfStep, type Plan, resolveDecisionBranch } from './plan.ts'

/** Follows the branch that the agent has named, once the user has confirmed it where they supervise the agent. */
export async function followDecision(
  run: Run,
  step: WorkflowStep,
  task: Task,
  patch: TaskPatch & Pick<Task, 'result' | 'meta'>,
) {
  const { id: taskId, agentId } = task
  const { result, meta } = patch
  const labels = labelsOf(run.plan, step)
  const label = resolveDecisionBranch(result, labels)
  if (!label) {
    // The answer's file exists already, and belongs to the task.
    updateTask(taskId, { artifactPath: patch.artifactPath })
    throw new ExplainedError(
      `Decision step "${nameOfStep(step)}" returned an ambiguous response. ` +
        `Expected one of: [${labels.join(', ')}]. Got: "${firstPart(result.trim(), 80)}"`,
    )
  }
  if (getAgentTrustStats(agentId).trustMode !== 'supervised') {
    const edges = branch(run, step, label)
    const decided = { ...patch, meta: noting(meta, { taken: label }) }
    return { patch: decided, output: textToHandOn(step, task, result), edges }
  }
  const chosen = noting(meta, { branch: label })
  const waiting = { status: 'paused_decision', completedAt: null, meta: chosen } as const
  const stored = updateTask(taskId, { ...patch, ...waiting })
  endWriting(taskId)
  tellWindows(run, { type: 'stepCompleted', taskId, stepOrder: step.stepOrder })
  return stored && askToConfirmBranch(run, step, stored)
}

/** Asks the user whether the run is to go where the agent has sent it. */
export async function askToConfirmBranch(run: Run, step: WorkflowStep, task: Task) {
  const { id: taskId, meta, result } = task
  const agentBranch = meta.step?.branch ?? ''
  nameWaitingBranch(run)
  tellWindows(run, {
    type: 'pendingDecision',
    workflowName: run.workflowName,
    ...pendingDecisionOf(run, task),
  })
  const answer = await answerTo(taskId)
  run.rounds = new Map()
  if (run.hasEnded) return null
  if (answer.kind === 'cancel') throw new RunCancelled()

  const label = answer.kind === 'override' ? answer.branch : agentBranch
  const edges = branch(run, step, label)
  const isOverridden = !isSame(label, agentBranch)
  if (isOverridden) recordDecisionOverride(task, label)
  nameWaitingBranch(run, taskId)
  const completedAt = new Date().toISOString()
  const patch = { status: 'done', completedAt, meta: noting(meta, { taken: label }) } as const
  return { patch, output: textToHandOn(step, task, isOverridden ? label : result), edges }
}

const noting = (meta: TaskMeta, label: Partial<Record<'branch' | 'taken', string>>): TaskMeta => ({
  ...meta,
  step: meta.step && { ...meta.step, ...label },
})

/**
 * What a step that has ended hands to another one, even where it leads there only since. Nothing, if it hasn't ended, or if a
 * decision has gone elsewhere.
 */
export function handedTo(plan: Plan, next: WorkflowStep, from: WorkflowStep, task: Task): string | undefined {
  if (!task.completedAt) return undefined
  if (task.status === 'cancelled') return ''
  const { result, meta } = task
  if (from.nodeType === 'action') return outputOf(from, task, result ?? '')
  // Decisions that ended in an earlier version don't say it, and their user may have refused what the agent had chosen.
  const taken = meta.step?.taken
  if (!taken) return undefined
  const isTaken = edgesFrom(plan, from).some(
    ({ toStepId, branchLabel }) => toStepId === next.id && isSame(branchLabel, taken),
  )
  return isTaken ? textToHandOn(from, task, taken) : undefined
}

export const outputOf = (step: WorkflowStep, task: Task, result: string): string =>
  task.meta.step?.passesOn ? textToHandOn(step, task, result) : withoutScope(result)

/** What the next step gets of a decision or a picture: that, and the text that it was about. */
export function textToHandOn(step: WorkflowStep, task: Task, answer: string): string {
  const input = task.meta.step?.original ?? inputOf(task)
  return input ? `${input}\n\n${labelledOutput(step, answer)}` : answer
}

export const isSame = (one: string | null, other: string) => one?.toLowerCase() === other.toLowerCase()

function branch({ plan }: Run, step: WorkflowStep, label: string): StepEdge[] {
  const edges = edgesFrom(plan, step).filter(({ branchLabel }) => isSame(branchLabel, label))
  if (edges.length === 0) throw new ExplainedError(`No edge found for branch label "${label}"`)
  return edges
}

/**
 * Stores a waiting branch in the run's record, which has room for only one. All of them are stored with their tasks.
 */
function nameWaitingBranch({ id }: Run, answeredTaskId?: string): void {
  const waiting = getWorkflowRunTasks(id, 'paused_decision').findLast(task => task.id !== answeredTaskId)
  updateWorkflowRun(id, { pendingDecisionBranch: waiting?.meta.step?.branch ?? null })
}

function recordDecisionOverride(task: Task, label: string): void {
  const { id: taskId, agentId, meta } = task
  const reason = `Decision override: agent classified as "${meta.step?.branch}", operator redirected to "${label}"`
  try {
    recordTaskOutcome(agentId, 'rejected', 'quality', { taskId, taskText: requestOf(task) })
    correctTaskNote(task, reason)
  } catch (error) {
    console.warn('[Workflow] Override correction note failed:', error)
  }
}
