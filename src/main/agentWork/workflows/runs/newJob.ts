import type {
  Agent,
  NewTaskInput,
  StepOutputType,
  Task,
  TaskStatus,
  TaskStep,
  WorkflowStep,
} from '../../../../contract/index.ts'
import { partOfStudy } from '../../../../contract/naming.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { getAgent } from '../../../records/agents/index.ts'
import { createTask, updateTask } from '../../../records/tasks/index.ts'
import { getAgentTrustStats } from '../../../records/trust/index.ts'
import { updateWorkflowRun } from '../store/runs.ts'
import { buildInstruction, type Handoff } from './instruction.ts'
import { noAgentSentence } from './lacks.ts'
import type { Run } from './live.ts'
import { edgesFrom, isRoot, labelsOf, nameOfStep, type Plan, stepById } from './plan.ts'
import { isFromService } from './work.ts'

/** A step whose time has come. Its task tells how far it is, after a restart too. */
export interface Job {
  readonly step: WorkflowStep
  readonly agent: Agent
  readonly task: Task
  /** What the step is going to get, as long as it still has to be rewritten for its agent. */
  readonly draft?: Handoff
}

const COSTLY: readonly StepOutputType[] = ['Image', 'Audio', 'Video']
const TAKEN_AS_IT_IS: readonly StepOutputType[] = ['None', 'PlatformAction']
/** Longer texts aren't rewritten, since the model's answer would be cut off. */
const LONGEST_REWRITTEN = 6000
/** Headings, lists, tables and code would be lost, and what stands in them is easily left out. */
const HAS_FORM = /^\s*(#{1,6}\s|[-*+•–]\s|\d+[.)]\s|\||```|[[{]|<\w)/m

/** Creates the task of a step, or lets the one begin that was waiting. */
export function newJob(
  run: Run,
  step: WorkflowStep,
  agent: Agent,
  handoff: Handoff,
  waiting?: Task | null,
): Job {
  const isRewritten =
    handoff.text.length > 0 &&
    handoff.text.length <= LONGEST_REWRITTEN &&
    !HAS_FORM.test(handoff.plain ?? handoff.text) &&
    !isRoot(run.plan, step) &&
    !TAKEN_AS_IT_IS.includes(step.outputType)
  const status = isRewritten ? 'pending' : initialStatusOf(step, agent)
  const task = matchTaskToStep(run, step, agent, waiting ?? newTask(run, step, agent), handoff, { status })
  updateWorkflowRun(run.id, { currentStepOrder: step.stepOrder })
  return { step, agent, task, draft: isRewritten ? handoff : undefined }
}

export function agentOf(step: WorkflowStep): Agent {
  const agent = getAgent(step.agentId)
  if (agent) return agent
  throw new ExplainedError(`Agent not found: ${step.agentId}`, noAgentSentence(step))
}

/** Changes a task to what its step says now. */
export const matchTaskToStep = (
  run: Run,
  step: WorkflowStep,
  agent: Pick<Agent, 'id' | 'name' | 'color'>,
  task: Task,
  handoff: Handoff,
  { status, corrected }: { readonly status?: TaskStatus; readonly corrected?: number },
): Task =>
  updateTask(task.id, {
    status,
    text: buildInstruction(step, labelsOf(run.plan, step), handoff.text),
    agentId: agent.id,
    agentName: agent.name,
    agentColor: agent.color,
    meta: { ...task.meta, step: { ...recordOf(run, step, handoff), corrected } },
  }) ?? task

/** What a task remembers of its step. */
const recordOf = (
  { plan, workflowName, projectId, learner, origin: { subject, sender } }: Run,
  step: WorkflowStep,
  { text, isFromOutside, plain = text, original, brokenOff }: Handoff,
): TaskStep => ({
  id: step.id,
  request: step.instructionTemplate,
  ...(!step.instructionTemplate.trim() && { name: nameOfStep(step) }),
  workflowName,
  projectId,
  isFromOutside,
  brokenOff,
  ...((isFromService(step) || passesOn(step)) && plain !== text && { plain }),
  ...(passesOn(step) && { passesOn: true, original }),
  ...(isForReaders(plan, step) && { isForReaders: true }),
  subject,
  sender,
  ...(learner !== undefined && { study: { learner, part: partOfStudy(step.name) } }),
})

/** Whether what a step was handed goes on beside its own result. */
const passesOn = ({ nodeType, outputType }: WorkflowStep): boolean =>
  nodeType === 'decision' || outputType === 'Image'

/** Whether a step's text goes into a mail or a document of Google's, be it by way of a decision or a picture. */
function isForReaders(plan: Plan, step: WorkflowStep, before: readonly string[] = []): boolean {
  if (isFromService(step) || (passesOn(step) && before.length === 0) || before.includes(step.id)) return false
  return edgesFrom(plan, step).some(({ toStepId }) => {
    const next = stepById(plan, toStepId)
    if (!next) return false
    const { platformId = '', capabilityId = '' } = next.stepConfig ?? {}
    return isFromService(next)
      ? /^(gmail|google_docs)$/.test(platformId) || /mail|messages/i.test(capabilityId)
      : passesOn(next) && isForReaders(plan, next, [...before, step.id])
  })
}

export function newTask(
  run: Run,
  step: WorkflowStep,
  agent: Agent,
  fields: Partial<Pick<NewTaskInput, 'text' | 'status'>> = {},
): Task {
  const task = createTask({
    text: '',
    ...fields,
    meta: { step: recordOf(run, step, { text: '', isFromOutside: false }) },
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

/**
 * An agent asks before it acts until it has earned the user's trust. A decision is confirmed afterwards, and what acts in a
 * service asks before each change there, once it knows which.
 */
export function initialStatusOf(step: WorkflowStep, { id }: Agent): TaskStatus {
  const { nodeType, outputType } = step
  const { trustMode } = getAgentTrustStats(id)
  const asks = trustMode === 'supervised' || (trustMode === 'semi' && COSTLY.includes(outputType))
  return asks && nodeType === 'action' && !isFromService(step) ? 'paused_approval' : 'pending'
}
