import type {
  Agent,
  EnhanceRequest,
  StepEdge,
  Task,
  TaskPatch,
  TaskStatus,
  WorkflowStep,
} from '../../../../contract/index.ts'
import { markOfWork } from '../../../../contract/naming.ts'
import { projectOf, requestOf } from '../../../../contract/tasks.ts'
import { getMemoryManagerConfig } from '../../../frame/settings/index.ts'
import { asOutsideText, besideEnvelopes, firstPart, withoutEnvelope } from '../../../frame/text/index.ts'
import { enhance } from '../../../models/prompts/index.ts'
import { logWork } from '../../../records/agents/index.ts'
import { getProject } from '../../../records/organisation/index.ts'
import { getTask, updateTask } from '../../../records/tasks/index.ts'
import { recordTaskOutcome } from '../../../records/trust/index.ts'
import { runTaskWork } from '../../dispatch/index.ts'
import { writeVaultNote } from '../../memory/index.ts'
import { updateWorkflowRun } from '../store/runs.ts'
import { answerTo, RunCancelled } from './answers.ts'
import { askToConfirmBranch, followDecision, outputOf } from './decision.ts'
import type { Handoff } from './instruction.ts'
import { agentsWhoseWorkIsShown, consentFor, type Run, tellWindows } from './live.ts'
import { agentOf, initialStatusOf, type Job, matchTaskToStep } from './newJob.ts'
import { pendingApprovalOf } from './pending.ts'
import { edgesFrom, stepById } from './plan.ts'
import { type Work, workOnStep } from './work.ts'

/** What has come of a job. The run stores it together with the jobs that follow from it. */
export interface Outcome {
  readonly patch: TaskPatch
  /** The text for the next steps. */
  readonly output: string
  /** The connections to the next steps. */
  readonly edges: readonly StepEdge[]
}

/** Takes a step from where its task stands to what comes of it: nothing, if the run has ended meanwhile. */
export async function doJob(run: Run, job: Job): Promise<Outcome | null> {
  const begun = job.draft ? await rewriteDraft(run, job, job.draft) : job.task
  if (run.hasEnded) return null
  if (begun.status === 'paused_decision') return askToConfirmBranch(run, job.step, begun)

  const answer = begun.status === 'paused_approval' && (await askForApproval(run, begun))
  if (run.hasEnded) return null
  if (answer === 'cancel') throw new RunCancelled()
  // The user may have changed both since.
  const step = stepById(run.plan, job.step.id) ?? job.step
  const task = getTask(begun.id) ?? begun
  if (answer === 'skip') {
    countAnswer(task, true)
    return { patch: end('cancelled'), output: '', edges: edgesFrom(run.plan, step) }
  }

  const { result, artifactPath, cutOff, brokenOff, isWaiting } = await executeStepTask(run, step, task)
  if (isWaiting && run.hasEnded) {
    const meta = { ...(getTask(task.id) ?? task).meta, asks: undefined, paused: undefined }
    return { patch: { ...end('cancelled'), error: NEVER_ASKED, meta }, output: '', edges: [] }
  }
  if (isWaiting) {
    const waiting = updateTask(task.id, { status: 'paused_approval' }) ?? task
    return doJob(run, { step, agent: job.agent, task: waiting })
  }
  const meta = { ...(getTask(task.id) ?? task).meta, cutOff, brokenOff }
  const patch = { ...end('done'), result, artifactPath, meta }
  const mark = markOfWork(patch)
  logStep(step, task, mark)
  // Only now: what fails is no reason to trust its agent more.
  if (answer) countAnswer(task, false)
  if (run.hasEnded) return { patch, output: result, edges: [] }
  maybeWriteVaultNote(step, task, result, mark)
  if (step.nodeType === 'decision') return followDecision(run, step, task, patch)
  return { patch, output: outputOf(step, task, result), edges: edgesFrom(run.plan, step) }
}

const NEVER_ASKED =
  'This step was about to ask you before it went on, but another one of its workflow had failed by then.'

const end = (status: TaskStatus) => ({ status, completedAt: new Date().toISOString() })

/** Has a model write out what the agent is handed, so that it reads as a briefing. */
async function rewriteDraft(run: Run, { step, agent, task }: Job, draft: Handoff): Promise<Task> {
  const request = {
    content: draft.isFromOutside ? asOutsideText(draft.text) : draft.text,
    purpose: 'agent-handoff',
    outputType: step.outputType as EnhanceRequest['outputType'],
    agentId: agent.id,
    // No model is named, since the text is the same for every one.
    targetProvider: '',
    targetModel: '',
  } as const
  const { optimized, provider } = await unlessCancelled(agent, task, signal =>
    enhance(request, {
      caller: 'workflowEngine',
      signal,
      shows: agentsWhoseWorkIsShown(run, agent),
      ...consentFor(run),
    }),
  )
  if (run.hasEnded) return task
  const retold = provider === 'none' ? draft.text : withoutEnvelope(optimized)
  const text = keepsFigures(draft.plain ?? draft.text, retold) ? retold : draft.text
  const now = stepById(run.plan, step.id) ?? step
  const status = initialStatusOf(now, agentOf(now))
  return matchTaskToStep(run, now, agentOf(now), task, { ...draft, text, original: draft.text }, { status })
}

const FIGURES = /[^\s@<>"']+@[^\s@<>"']+\w|\d+(?:[.,:]\d+)*/g

/** Whether all numbers and mail addresses of a text are there, however else it is worded. */
const keepsFigures = (text: string, retold: string): boolean => {
  const kept = new Set(retold.match(FIGURES))
  return (text.match(FIGURES) ?? []).every(figure => kept.has(figure))
}

/** Has an agent work on a step. If that is cancelled, so is the whole run. */
const unlessCancelled = <T>(agent: Agent, task: Task, work: (signal: AbortSignal) => Promise<T>) =>
  runTaskWork(agent, { id: task.id, text: requestOf(task) }, async signal => {
    try {
      return await work(signal)
    } catch (error) {
      throw signal.aborted ? new RunCancelled() : error
    }
  })

async function askForApproval(run: Run, task: Task) {
  tellWindows(run, {
    type: 'pendingApproval',
    workflowName: run.workflowName,
    ...pendingApprovalOf(run, task),
  })
  const { isChain } = run.plan
  if (isChain) updateWorkflowRun(run.id, { status: 'paused_approval', pendingTaskId: task.id })
  const { kind } = await answerTo(task.id)
  if (isChain && !run.hasEnded) updateWorkflowRun(run.id, { status: 'running', pendingTaskId: null })
  run.rounds = new Map()
  return kind
}

function countAnswer(task: Task, isSkipped: boolean): void {
  // Whether a part of a study may begin says nothing about the agent's work.
  if (task.meta.step?.study) return
  const context = { taskId: task.id, taskText: requestOf(task) }
  try {
    if (isSkipped) recordTaskOutcome(task.agentId, 'rejected', 'workflow_skip', context)
    else recordTaskOutcome(task.agentId, 'approved', null, context)
  } catch (error) {
    console.warn('[Trust] outcome not recorded:', error)
  }
}

function executeStepTask(run: Run, step: WorkflowStep, task: Task): Promise<Work> {
  const agent = agentOf(step)
  const { id: taskId } = task
  return unlessCancelled(agent, task, signal => {
    updateTask(taskId, { status: 'running', startedAt: new Date().toISOString() })
    tellWindows(run, { type: 'stepStarted', taskId, stepOrder: step.stepOrder, agentId: agent.id })
    return workOnStep(run, step, agent, task, signal)
  })
}

function logStep({ agentId }: WorkflowStep, task: Task, mark: string | undefined): void {
  const { study } = task.meta.step ?? {}
  // What somebody else learns isn't for every model that reads the log.
  if (study && study.learner !== task.agentName) return
  try {
    logWork(agentId, requestOf(task), getProject(projectOf(task) ?? ''), mark)
  } catch (error) {
    console.warn(`[Workflow] Memory.md of agent ${agentId} lacks a step:`, error)
  }
}

function maybeWriteVaultNote(step: WorkflowStep, task: Task, result: string, mark?: string): void {
  if (!step.storeToMemory) return
  try {
    writeVaultNote({
      taskId: task.id,
      agentName: task.agentName,
      taskText: firstPart(besideEnvelopes(requestOf(task)), 400),
      mark,
      summary: firstPart(result, 1000),
      keyFacts: [],
      tags: ['workflow', `workflow:${step.workflowId}`, `step:${step.id}`],
      connections: [],
      managerName: getMemoryManagerConfig().agentName || 'System',
      createdAt: new Date().toISOString(),
    })
  } catch (error) {
    console.warn('[Workflow] store_to_memory vault write failed:', error)
  }
}
