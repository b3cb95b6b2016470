/*
 * Carries one step of a workflow run from its handoff to its outcome. turnOf stores a task for the
 * step, and takeTurn then rewrites the handoff if need be, waits for approval, has the agent work
 * and returns a patch with the edges to follow. The status of the task decides where takeTurn
 * begins, which lets a stored task be taken up again. Since a run can end during any wait,
 * hasEnded is looked at after each of them.
 */
import type {
  Agent,
  EnhanceRequest,
  NewTaskInput,
  StepEdge,
  StepOutputType,
  Task,
  TaskPatch,
  TaskStatus,
  TaskStep,
  WorkflowStep,
} from '../../../contract/index.ts'
import { requestOf } from '../../../contract/tasks.ts'
import { getAgent, logWork } from '../../agents/index.ts'
import { atWork } from '../../dispatch/index.ts'
import { ExplainedError } from '../../errors/index.ts'
import { writeVaultNote } from '../../memory/index.ts'
import { enhance } from '../../prompts/index.ts'
import { getMemoryManagerConfig } from '../../settings/index.ts'
import { createTask, getTask, updateTask } from '../../tasks/index.ts'
import { asOutsideText, firstPart, withoutEnvelope } from '../../text/index.ts'
import { getAgentTrustStats, recordTaskOutcome } from '../../trust/index.ts'
import { doWork } from '../../work/index.ts'
import { updateWorkflowRun } from '../store/runs.ts'
import { answerTo, RunCancelled } from './answers.ts'
import { confirmed, decided } from './decision.ts'
import { buildInstruction, type Handoff } from './instruction.ts'
import { type Run, tell } from './live.ts'
import { edgesFrom, isRoot, labelsOf } from './plan.ts'
import { type Work, workOn } from './work.ts'

/** A step whose time has come. Its task tells how far it is, after a restart too. */
export interface Turn {
  readonly step: WorkflowStep
  readonly agent: Agent
  readonly task: Task
  /** What it is handed, while that has still to be rewritten for its agent. */
  readonly draft?: Handoff
}

/** What has come of a turn. The run stores it together with the turns that follow from it. */
export interface Outcome {
  /**
   * Not yet written to the task when takeTurn returns it.
   */
  readonly patch: TaskPatch
  /** For the next steps. */
  readonly output: string
  /** The ways to them. */
  readonly edges: readonly StepEdge[]
}

/**
 * Agents in the semi mode still ask before these.
 */
const COSTLY: readonly StepOutputType[] = ['Image', 'Audio', 'Video']
/**
 * Steps with these outputs get their handoff word for word.
 */
const TAKEN_AS_IT_IS: readonly StepOutputType[] = ['None', 'PlatformAction']
/** What is longer would come back cut off. */
const LONGEST_REWRITTEN = 6000

/** Gives a step its task, or the turn to the one that has waited for it. */
export function turnOf(
  run: Run,
  step: WorkflowStep,
  agent: Agent,
  handoff: Handoff,
  waiting?: Task | null,
): Turn {
  // Only a step with others before it has its handoff rewritten, and only up to the limit: 6000
  // characters are rewritten, 6001 are handed on as they are, and an empty text leaves nothing to
  // rewrite.
  const isRewritten =
    handoff.text.length > 0 &&
    handoff.text.length <= LONGEST_REWRITTEN &&
    !isRoot(run.plan, step) &&
    !TAKEN_AS_IT_IS.includes(step.outputType)
  const text = buildInstruction(step, labelsOf(run.plan, step), handoff.text)
  // A task whose text is still to be rewritten stays pending. Whether it needs approval is settled
  // in rewriteDraft, so the user is asked about the final text.
  const status = isRewritten ? 'pending' : statusBefore(step, agent)
  const meta = { step: recordOf(run, step, handoff.isFromOutside) }
  // A waiting task keeps its id and its other meta, and only the record of its step is replaced.
  // If there is none, or the update yields no task, a new one is made.
  const task =
    (waiting && updateTask(waiting.id, { text, status, meta: { ...waiting.meta, ...meta } })) ??
    newTask(run, step, agent, { text, status, meta })
  updateWorkflowRun(run.id, { currentStepOrder: step.stepOrder })
  return { step, agent, task, draft: isRewritten ? handoff : undefined }
}

export function agentOf({ agentId }: WorkflowStep): Agent {
  const agent = getAgent(agentId)
  if (!agent) throw new ExplainedError(`Agent not found: ${agentId}`)
  return agent
}

/** What a task remembers of its step. */
export const recordOf = (
  { workflowName }: Run,
  { id, instructionTemplate }: WorkflowStep,
  isFromOutside = false,
): TaskStep => ({ id, request: instructionTemplate, workflowName, isFromOutside })

/**
 * Creates the task and enters it in run.tasks under its step, where a later task of the same step
 * takes its place.
 */
export function newTask(
  run: Run,
  step: WorkflowStep,
  agent: Agent,
  fields: Pick<NewTaskInput, 'text' | 'meta' | 'status'>,
): Task {
  const task = createTask({
    ...fields,
    workspaceId: agent.workspaceId,
    agentId: agent.id,
    agentName: agent.name,
    agentColor: agent.color,
    projectId: null,
    workflowRunId: run.id,
    workflowStepOrder: step.stepOrder,
  })
  run.tasks.set(step.id, task.id)
  return task
}

/** An agent asks before it acts until it has earned the user's trust. A decision is confirmed afterwards. */
function statusBefore({ nodeType, outputType }: WorkflowStep, { id }: Agent): TaskStatus {
  // An action that makes an image waits for approval in the supervised and the semi mode; one with
  // an output that isn't costly waits only in the supervised mode. A decision starts as pending in
  // each of them.
  const { trustMode } = getAgentTrustStats(id)
  const asks = trustMode === 'supervised' || (trustMode === 'semi' && COSTLY.includes(outputType))
  return asks && nodeType === 'action' ? 'paused_approval' : 'pending'
}

/** Takes a step from where its task stands to what comes of it: nothing, if the run has ended meanwhile. */
export async function takeTurn(run: Run, turn: Turn): Promise<Outcome | null> {
  const { step } = turn
  // Comes first because rewriting also sets the status that the next lines go by.
  const task = turn.draft ? await rewriteDraft(run, turn, turn.draft) : turn.task
  if (run.hasEnded) return null
  // The agent has already answered here, so the step goes on to its confirmation without being
  // executed again.
  if (task.status === 'paused_decision') return confirmed(run, step, task)

  if (task.status === 'paused_approval') {
    const answer = await askForApproval(run, step, task)
    if (run.hasEnded) return null
    // Thrown before countAnswer, so cancelling a run counts neither for nor against the agent.
    if (answer === 'cancel') throw new RunCancelled()
    countAnswer(task, answer === 'skip')
    // Skipping a step doesn't stop the run: its edges are followed all the same, with an empty
    // output.
    if (answer === 'skip') return { patch: end('cancelled'), output: '', edges: edgesFrom(run.plan, step) }
  }

  const { result, artifactPath, cutOff } = await executeStepTask(run, turn, task)
  // Read again because the task may have been updated during the work, and the older copy would
  // overwrite its newer meta.
  const meta = { ...(getTask(task.id) ?? task).meta, cutOff }
  const patch = { ...end('done'), result, artifactPath, meta }
  // What was finished is still handed back to be kept, but without edges no further step follows
  // from it.
  if (run.hasEnded) return { patch, output: result, edges: [] }
  maybeWriteVaultNote(step, task, result)
  if (step.nodeType === 'decision') return decided(run, step, task, patch)
  return { patch, output: result, edges: edgesFrom(run.plan, step) }
}

const end = (status: TaskStatus) => ({ status, completedAt: new Date().toISOString() })

/** Has a model write out what the agent is handed, so that it reads as a briefing. */
async function rewriteDraft(run: Run, { step, agent, task }: Turn, draft: Handoff): Promise<Task> {
  // Text from outside is marked as such before a model reads it, so that it is taken as data.
  const request = {
    content: draft.isFromOutside ? asOutsideText(draft.text) : draft.text,
    purpose: 'agent-handoff',
    outputType: step.outputType as EnhanceRequest['outputType'],
    agentId: agent.id,
    targetProvider: '',
    targetModel: '',
  } as const
  const { optimized, provider } = await atWork(agent, { id: task.id, text: requestOf(task) }, signal =>
    enhance(request, signal),
  )
  // takeTurn looks at hasEnded right after this and gives up the turn, so the unchanged task will
  // do.
  if (run.hasEnded) return task
  // With the provider 'none' the draft itself is used instead of the answer.
  const text = provider === 'none' ? draft.text : withoutEnvelope(optimized)
  const instruction = buildInstruction(step, labelsOf(run.plan, step), text)
  return updateTask(task.id, { text: instruction, status: statusBefore(step, agent) }) ?? task
}

async function askForApproval(run: Run, step: WorkflowStep, task: Task) {
  const { id: taskId, agentName } = task
  const { workflowName } = run
  // Told before the wait begins, since nothing after it runs until the user has answered.
  tell(run, { type: 'pendingApproval', taskId, stepOrder: step.stepOrder, agentName, workflowName })
  if (!run.plan.isChain) return (await answerTo(taskId)).kind

  // A chain that waits doesn't outlive the application, so the user is asked before that ends.
  updateWorkflowRun(run.id, { status: 'paused_approval', pendingTaskId: taskId })
  const name = `“${workflowName}”, which waits for your approval`
  const { kind } = await doWork({ name, taskId }, () => answerTo(taskId))
  // A run that has ended meanwhile has its final status, which 'running' must not overwrite.
  if (!run.hasEnded) updateWorkflowRun(run.id, { status: 'running', pendingTaskId: null })
  return kind
}

/**
 * Records a skip as a rejection and an approval as such. A failure here is only logged, because
 * the step must not fail over its statistics.
 */
function countAnswer(task: Task, isSkipped: boolean): void {
  const context = { taskId: task.id, taskText: requestOf(task) }
  try {
    if (isSkipped) recordTaskOutcome(task.agentId, 'rejected', 'workflow_skip', context)
    else recordTaskOutcome(task.agentId, 'approved', null, context)
  } catch (error) {
    console.warn('[Trust] outcome not recorded:', error)
  }
}

async function executeStepTask(run: Run, { step, agent }: Turn, task: Task): Promise<Work> {
  const { id: taskId } = task
  const request = requestOf(task)
  const work = await atWork(agent, { id: taskId, text: request }, async signal => {
    // Done inside the callback, so the task counts as running only once atWork has called it.
    updateTask(taskId, { status: 'running', startedAt: new Date().toISOString() })
    tell(run, { type: 'stepStarted', taskId, stepOrder: step.stepOrder, agentId: agent.id })
    try {
      return await workOn(step, agent, task, signal)
    } catch (error) {
      // After an abort, whatever error comes up is taken for the cancellation and not for a
      // failure of the step.
      throw signal.aborted ? new RunCancelled() : error
    }
  })
  try {
    // The work is done by now, so a log that can't be written costs a warning and not the result.
    logWork(agent.id, request)
  } catch (error) {
    console.warn(`[Workflow] Memory.md of agent ${agent.id} lacks a step:`, error)
  }
  return work
}

/**
 * Writes a note only for steps that ask for it, with the request cut to 400 and the result to
 * 1000. If that fails, the step still counts as done.
 */
function maybeWriteVaultNote(step: WorkflowStep, task: Task, result: string): void {
  if (!step.storeToMemory) return
  try {
    writeVaultNote({
      taskId: task.id,
      agentName: task.agentName,
      taskText: firstPart(requestOf(task), 400),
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
