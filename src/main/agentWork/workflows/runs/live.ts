import type {
  Agent,
  RunOrigin,
  RunUnderWay,
  WorkflowMoment,
  WorkflowRun,
} from '../../../../contract/index.ts'
import { senderOf, subjectOf } from '../../../../contract/naming.ts'
import { noticeOf } from '../../../../contract/notices.ts'
import { broadcastToRenderer } from '../../../frame/messages/index.ts'
import { notifyWithoutWindow } from '../../../frame/notifications/index.ts'
import { followWaits, waitOf } from '../../../frame/work/index.ts'
import type { CallOptions } from '../../../models/asking/index.ts'
import { type Author, getAuthor } from '../../../records/agents/index.ts'
import { getWorkflowRunTasks } from '../../../records/tasks/index.ts'
import { listWorkflowEdges } from '../store/edges.ts'
import { getWorkflowSteps } from '../store/steps.ts'
import { getWorkflow } from '../store/workflows.ts'
import type { Rounds } from './endless.ts'
import { type Plan, planOf, stepById } from './plan.ts'

/** A run under way. All that a restart needs is stored as well, with the tasks of its steps. */
export interface Run {
  readonly id: string
  readonly workflowId: string
  readonly workflowName: string
  /** Only for studies: the name of the agent who learns. */
  readonly learner?: string
  /** The workflow as it is now. Changes of the user count for every step that hasn't begun. */
  readonly plan: Plan
  readonly origin: RunOrigin
  /** The project that was open when the user started the run. */
  readonly projectId: string | null
  /** The steps that there were when it began, by their ids. */
  readonly known: ReadonlySet<string>
  /** By step id: the ids of the tasks. */
  readonly tasks: Map<string, string>
  /** The tasks that have waited since before the start: the user was told of them then. */
  readonly told: Set<string>
  /** How many jobs are under way. */
  jobs: number
  hasEnded: boolean
  /** How often the workflows have started each other until this run. */
  rounds: Rounds
  /** Set when the user has agreed that a paid provider takes over. */
  mayCost?: boolean
}

/**
 * Options for asking a model in a run. The user's consent to a paid provider is asked for only once, and not at every
 * step.
 */
export const consentFor = (run: Run): Pick<CallOptions, 'checkMaterialChange' | 'onConsent'> => ({
  checkMaterialChange: !run.mayCost,
  onConsent() {
    run.mayCost = true
  },
})

/**
 * The agents whose work a step shows, besides its own, deleted ones included. The user has decided what agents pass on to
 * each other. A system agent looks at the work of all, so its provider has to be allowed to read that.
 */
export function agentsWhoseWorkIsShown({ id }: Run, { privilegedRoles }: Agent): Author[] {
  if (privilegedRoles.length === 0) return []
  const ids = new Set(getWorkflowRunTasks(id).map(({ agentId }) => agentId))
  return [...ids].flatMap(agentId => getAuthor(agentId) ?? [])
}

export const liveRuns = new Map<string, Run>()

export function goLive(stored: WorkflowRun, projectId: string | null, rounds: Rounds = new Map()): Run {
  const { id, workflowId, workflowName, triggeredBy, startedAt, triggerContext } = stored
  const context = triggerContext ?? ''
  const run: Run = {
    id,
    workflowId,
    workflowName,
    learner: getWorkflow(workflowId)?.study?.learner,
    origin: { triggeredBy, startedAt, subject: subjectOf(context), sender: senderOf(context) },
    projectId,
    rounds,
    get plan() {
      const steps = getWorkflowSteps(workflowId)
      // What only waits for others hasn't begun: once it is cut off, nothing waits for it.
      const waiting = new Set(getWorkflowRunTasks(id, 'waiting_join').map(task => task.id))
      const begun = [...this.tasks].flatMap(([step, taskId]) => (waiting.has(taskId) ? [] : step))
      return planOf(steps, listWorkflowEdges(workflowId, steps), begun)
    },
    known: new Set(getWorkflowSteps(workflowId).map(({ id }) => id)),
    tasks: new Map(),
    told: new Set(),
    jobs: 0,
    hasEnded: false,
  }
  liveRuns.set(id, run)
  return run
}

/** The runs of a workflow that have not ended, the newest last. */
export const listRunsUnderWay = (workflowId: string): RunUnderWay[] =>
  liveRunsOf(workflowId).map(({ id, origin }) => ({ ...origin, id }))

export const liveRunsOf = (workflowId: string): Run[] =>
  [...liveRuns.values()].filter(run => run.workflowId === workflowId)

/** Tells all windows how the run goes. */
export function tellWindows({ id: runId, workflowId, told }: Run, moment: WorkflowMoment): void {
  const event = { ...moment, runId, workflowId }
  broadcastToRenderer('workflow:event', event)
  const notice = noticeOf(event)
  if (notice && !told.delete(notice.taskId ?? '')) notifyWithoutWindow(notice)
}

followWaits(taskId => {
  for (const run of liveRuns.values()) {
    const [stepId] = [...run.tasks].find(([, id]) => id === taskId) ?? []
    const step = stepId && stepById(run.plan, stepId)
    if (!step) continue
    tellWindows(run, {
      type: 'stepWaitsFor',
      taskId,
      stepOrder: step.stepOrder,
      waitsFor: waitOf(taskId) ?? null,
    })
  }
})
