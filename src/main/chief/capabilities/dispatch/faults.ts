/*
 * Decides from the current records whether a call with valid parameters would still be pointless,
 * and answers a sentence saying why, or undefined to let it go on. `faultOfCall` looks up the
 * check for the descriptor's id and, if there is none or it has no objection, goes on to
 * `agentFault`, so a call with its own check is tested for its agent too. Nothing is kept here
 * between calls: each check reads workflows, curricula, tasks or workspaces anew.
 * `withStepAsShown` and `correctionFault` belong together: the first records a step's state for
 * the question, and the second compares it once the user has approved.
 */
import type { Curriculum, StepNodeType } from '../../../../contract/index.ts'
import { markedAsWorkOf } from '../../../../contract/workOf.ts'
import { getWorkflowSteps, listWaitingSteps, listWorkflows } from '../../../agentWork/workflows/index.ts'
import { forUser } from '../../../frame/errors/index.ts'
import { activeRoot } from '../../../frame/storage/index.ts'
import { fold } from '../../../frame/text/index.ts'
import { findByRoot } from '../../../keeping/workspaces/index.ts'
import { graduationPreconditions, listCurricula, listRuns } from '../../../learning/education/index.ts'
import { findGone, getAgent } from '../../../records/agents/index.ts'
import { classifyArtifactKind } from '../../../records/artifacts/index.ts'
import { getTask } from '../../../records/tasks/index.ts'
import { getActiveTaskInfo } from '../../../screens/screenTasks/index.ts'
import type { CapabilityDescriptor, CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { refuseTimes } from '../emitters/index.ts'

/**
 * A string is the finished refusal, and undefined means that this check has no objection. Because
 * of that, checks can be chained with `??`, and the first sentence wins.
 */
type Fault = (params: CapabilityParams, context: DispatchContext) => string | undefined

/**
 * The keys have to equal descriptor ids, since an id without an entry gets only the agent check.
 * Checks declared with `function` can stand here directly because they are hoisted. Those that are
 * `const`, such as `unbegunFault`, have to be called from inside an arrow function: naming one
 * directly would read it before it is initialised, and loading the module would throw.
 */
const FAULTS: Readonly<Record<string, Fault>> = {
  'workspace.switch': activeFault,
  'workspace.removeFromRegistry': activeFault,
  'workspace.destroy': activeFault,
  'meeting.armJoin': timeFault,
  'curriculum.runModule': studyFault,
  'curriculum.runScenarios': studyFault,
  'curriculum.runRemediation': studyFault,
  'curriculum.declareModuleNotRun': params => studyFault(params) ?? unbegunFault(params),
  'curriculum.graduate': params => studyFault(params) ?? unsettledFault(params),
  'curriculum.authorSkill': params =>
    standingOf(params)?.startsWith('graduated')
      ? undefined
      : 'The agent has not graduated from that curriculum. Nothing was done.',
  'cu.stop': stopFault,
  'cu.steer': steerFault,
  'cu.resume': steerFault,
  'workflow.connectSteps': branchLabelFault,
  'workflow.schedule': scheduleFault,
  'workflow.activate': draftFault,
  'workflow.discardDraft': draftFault,
  'workflow.updateStep': params => kindFault(params, 'action'),
  'workflow.deleteStep': params => kindFault(params, 'action'),
  'workflow.updateEdge': params => kindFault(params, 'decision'),
  'workflow.overrideBranch': branchFault,
  'workflow.approveStep': correctionFault,
  'task.dispatch': deletedFault,
  'task.flag': ({ task }) =>
    getTask(String(task))?.flagged ? 'That task is flagged already. Nothing was done.' : undefined,
  'task.openInFinder': ({ task }) =>
    classifyArtifactKind(getTask(String(task))?.artifactPath ?? '') === 'video'
      ? undefined
      : 'That task made no video. The user can open its result in the workspace view. Nothing was done.',
}

/**
 * Why a call can't be carried out though all its parameters are right. On the page it would end only after a search
 * for a control that never comes, and perhaps after the user has approved it.
 */
export const faultOfCall = (
  descriptor: CapabilityDescriptor,
  params: CapabilityParams,
  context: DispatchContext,
): string | undefined => FAULTS[descriptor.id]?.(params, context) ?? agentFault(descriptor, params)

/**
 * Says why an agent can't be used for this. The chief isn't among the agents on the page, and the settings only list
 * hired ones.
 */
function agentFault({ steps }: CapabilityDescriptor, params: CapabilityParams): string | undefined {
  // A capability without steps doesn't touch the page, so its agent isn't looked up and the call
  // passes.
  const agent = typeof params.agent === 'string' && steps.length > 0 ? getAgent(params.agent) : null
  // Agents without a privileged role are the ordinary ones, and no agent at all is no objection
  // here either.
  if (!agent || agent.privilegedRoles.length === 0) return undefined
  // Has to come before the look at the settings: the chief is refused for whatever steps the
  // capability has, other privileged agents only for some.
  if (agent.privilegedRoles.includes('chief')) {
    return `${agent.name} is you, the chief. This works only with the agents who work for the user. Nothing was done.`
  }
  // The pattern looks for the literal text `${agent}`, the placeholder in the descriptor, not for
  // an agent's id. So 'settings.row.${agent}' matches, but 'settings.row.${agent}.name' doesn't,
  // as the placeholder has to come last.
  const isInSettings = steps.some(({ controlId }) => /^settings\..*\$\{agent\}$/.test(controlId))
  return isInSettings
    ? `${agent.name} is one of the system's own agents, which can't be read, changed or deleted this way. Nothing was done.`
    : undefined
}

/** Says if the user speaks to an agent that was deleted. Only they can say who does it instead. */
function deletedFault(_params: CapabilityParams, { triggeringMessage }: DispatchContext): string | undefined {
  // Searches the user's own message rather than the parameters, because the model may already have
  // put another agent in place of the deleted one.
  const name = findGone(triggeringMessage)
  return name === null ? undefined : `There is no ${name}. Ask the user who is to do it. Nothing was done.`
}

function activeFault({ workspace }: CapabilityParams): string | undefined {
  // If no workspace is known for the active root, the left side is undefined, and a call that
  // names a workspace passes.
  if (findByRoot(activeRoot())?.id !== workspace) return undefined
  return 'That workspace is the active one, which can neither be switched to, nor removed or destroyed while it is open. The user has to switch to another one first. Nothing was done.'
}

function timeFault(params: CapabilityParams): string | undefined {
  try {
    // Called only for what it throws. Its error becomes the refusal, so the rules about times stay
    // in one place with the emitter.
    refuseTimes(params)
    return undefined
  } catch (error) {
    return forUser(error, 'meeting.armJoin')
  }
}

/**
 * The parameter is compared without conversion, so anything but the exact id finds nothing.
 */
const curriculumOf = ({ curriculum }: CapabilityParams) => listCurricula().find(({ id }) => id === curriculum)

const standingOf = (params: CapabilityParams): Curriculum['status'] | undefined =>
  curriculumOf(params)?.status

/** Says why a subject can't be studied. The user has to have chosen a path, and it must not have ended. */
function studyFault(params: CapabilityParams): string | undefined {
  // Only 'ratified' lets a call through. The checks chained after this one in the table can
  // therefore count on a ratified curriculum.
  const status = standingOf(params)
  if (status === 'ratified') return undefined
  if (status === 'proposed') {
    return 'That curriculum waits for the user, who has to choose one of its paths first. Nothing was done.'
  }
  return status === 'rejected'
    ? 'That curriculum was rejected, so nobody studies it. Nothing was done.'
    : 'The agent has graduated from that curriculum already. Nothing was done.'
}

/**
 * Any run counts, whatever came of it: one is enough to let another module be declared not run.
 */
const unbegunFault = ({ curriculum }: CapabilityParams) =>
  listRuns(String(curriculum)).length > 0
    ? undefined
    : 'No module of that curriculum was studied yet. One has to be, before another can be declared not run. Nothing was done.'

function unsettledFault(params: CapabilityParams): string | undefined {
  // The defaults only satisfy the types. The table calls `studyFault` first, which has already
  // refused a curriculum that can't be found.
  const { id = '', agent_id = '' } = curriculumOf(params) ?? {}
  // Titles are an agent's words inside a sentence of ours, so each is marked as that agent's work
  // before they are joined. Two open modules, Basics and Tools, are listed as “Basics”, “Tools”,
  // each with its own mark.
  const open = graduationPreconditions(id).blocking.map(({ title }) => markedAsWorkOf(agent_id, `“${title}”`))
  return open.length > 0
    ? `Not settled yet: ${open.join(', ')}. The agent graduates once each module is passed, declared not run, or settled by the user’s choice. Nothing was done.`
    : undefined
}

function stopFault(): string | undefined {
  // Any active task can be stopped, including one that is paused or asks something. Only steering
  // and resuming look at its state.
  return getActiveTaskInfo() ? undefined : 'No computer-use task is running. Nothing was done.'
}

function steerFault(): string | undefined {
  const task = getActiveTaskInfo()
  // Tested before the pause, so that a task with an open question is answered with the way to
  // settle it, whatever its other flags say.
  if (task?.isAsking) {
    return 'The computer-use task waits for an answer that only the user can give, with APPROVE or DECLINE in the question beside the application. Tell them so. Nothing was done.'
  }
  // Also covers the case without any task: `task?.isWaiting` is then undefined. Below this line a
  // task exists and is paused.
  if (!task?.isWaiting) return 'No computer-use task is paused. Nothing was done.'
  // A pause at a checkpoint is refused because more steps or time are the user's to grant. Any
  // other pause may be steered or resumed.
  return task.isAtCheckpoint
    ? 'The computer-use task has used up its steps or its time. Only the user can grant it more, with CONTINUE on its card. Nothing was done.'
    : undefined
}

/**
 * Says what is wrong with a connection's label. The canvas asks for one exactly if the connection leaves a decision.
 */
function branchLabelFault({ workflow, fromStep, label }: CapabilityParams): string | undefined {
  // A step that isn't found counts as no decision, so a connection from it passes without a label
  // and is refused with one.
  const step = getWorkflowSteps(String(workflow)).find(each => each.id === fromStep)
  const decides = step?.nodeType === 'decision'
  if (decides && !label)
    return `'${step.name}' is a decision: give the label of the branch. Nothing was connected.`
  if (!decides && label) return `Only a connection that leaves a decision has a label. Nothing was connected.`
  return undefined
}

/** Says if a schedule would never run, or would take the place of the one that this turn has just set. */
function scheduleFault(params: CapabilityParams, { deeds = [] }: DispatchContext): string | undefined {
  // Comes first, since a draft has to be activated before it matters which schedule holds.
  if (isDraft(params)) {
    return 'That workflow is still a draft, and drafts never run. Call workflow.activate first, and then this again. Nothing was done.'
  }
  // Takes the latest schedule that this turn has set for the same workflow. Without such a deed
  // `before` is undefined, and nothing below can differ.
  const before = deeds.findLast(
    deed => deed.id === 'workflow.schedule' && deed.params.workflow === params.workflow,
  )?.params
  // Only fields given both times are compared. If the first call set the time 09:00 and this one
  // says 10:00, it is refused. If this one leaves the time out, or repeats 09:00, the time is no
  // objection.
  const isOther = ['mode', 'day', 'time'].some(
    name => before?.[name] && params[name] && before[name] !== params[name],
  )
  return isOther
    ? 'A workflow has one schedule, and this would replace the one that you have just set. Nothing was done: tell the user which one holds.'
    : undefined
}

/**
 * Reads the list on each call, so a workflow activated earlier in the same turn no longer counts
 * as a draft.
 */
const isDraft = ({ workflow }: CapabilityParams) =>
  listWorkflows().some(({ id, status }) => id === workflow && status === 'draft')

function draftFault(params: CapabilityParams): string | undefined {
  return isDraft(params) ? undefined : 'That workflow is no draft: it is active already. Nothing was done.'
}

/** Says if a step is of the wrong kind, since actions and decisions have different settings. */
function kindFault({ workflow, stepId }: CapabilityParams, kind: StepNodeType): string | undefined {
  const step = getWorkflowSteps(String(workflow)).find(({ id }) => id === stepId)
  // A step that can't be found isn't judged here, as its kind is unknown.
  if (!step || step.nodeType === kind) return undefined
  // `kind` is what the call needs, so the sentence describes the opposite: a call for an action
  // that meets a decision gets the first text.
  return kind === 'action'
    ? `'${step.name}' is a decision, which the user changes in its settings. Nothing was done.`
    : `'${step.name}' is no decision, so it has no branches. Nothing was done.`
}

/**
 * The parameter `step` is compared with the `taskId` of the waiting entry, not with the id of a
 * step in the workflow, which `kindFault` uses.
 */
const waitingStep = ({ workflow, step }: CapabilityParams) =>
  listWaitingSteps(String(workflow)).find(({ taskId }) => taskId === step)

/** The state of a step when the user is asked about it. Their approval counts for nothing else. */
export function withStepAsShown(params: CapabilityParams): CapabilityParams {
  // Answers only the extra parameter, not the given ones. `correctionFault` reads it back under
  // the same name, so both have to keep `__corrected`.
  const step = waitingStep(params)
  return step ? { __corrected: step.corrected } : {}
}

function correctionFault(params: CapabilityParams, { approved }: DispatchContext): string | undefined {
  // Before approval there is nothing to compare, and the call passes. Afterwards a correction made
  // since the question blocks it, because the user approved a different text.
  return approved && waitingStep(params)?.corrected !== params.__corrected
    ? 'That step was changed after this question. It still waits in Approvals, as it is now.'
    : undefined
}

function branchFault(params: CapabilityParams): string | undefined {
  const { branch } = params
  const waiting = waitingStep(params)
  // A step that doesn't wait, or waits for something other than a decision, has no labels, so each
  // branch named for it is refused.
  const labels = waiting?.kind === 'decision' ? waiting.availableBranches : []
  // Both sides are folded for the comparison, while the refusal lists the labels as they are
  // written, for the model to copy.
  if (labels.some(label => fold(label) === fold(String(branch)))) return undefined
  return `That decision has no branch '${branch}'. Its branches: ${labels.join(', ')}. Nothing was done.`
}
