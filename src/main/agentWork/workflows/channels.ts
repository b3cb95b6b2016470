/*
 * Connects the workflow channels with the functions that store, run, schedule and watch workflows.
 * Many handlers pass their arguments straight on; the others fix an argument, put two calls in
 * order or shape the answer. With handleOr, the second argument makes the answer when the handler
 * fails. Updates and promotions go through watched, which starts the watching without holding up
 * the reply, while setting an external trigger waits for it in order to report a problem.
 */
import type { Workflow } from '../../../contract/index.ts'
import { workflowTitle } from '../../../contract/naming.ts'
import { handle, handleOr } from '../../frame/messages/index.ts'
import { endWithTask } from '../../frame/work/index.ts'
import { getWorkflowRunTasks } from '../../records/tasks/index.ts'
import { registerDraftHandlers } from './drafts/channels.ts'
import { beginWatching, pollOnce } from './events/poller.ts'
import { listRunsUnderWay } from './runs/live.ts'
import {
  answerWaitingStep,
  approveWaitingStep,
  getActivePending,
  overrideBranch,
  saveStep,
  whyStuck,
} from './runs/pending.ts'
import { cancelRun, cancelRunsOf, cancelRunWith, deleteStep, runAgain, triggerWorkflow } from './runs/run.ts'
import { promote, setWorkflowSchedule } from './schedule.ts'
import { listStoppedWorkflows } from './stopped.ts'
import {
  addStepEdge,
  deleteStepEdge,
  drawWorkflow,
  listStepEdges,
  listWorkflowEdges,
  updateStepEdge,
} from './store/edges.ts'
import { listWaitingAndFailed, listWorkflowRuns } from './store/runs.ts'
import { addWorkflowStep, getWorkflowSteps, reorderWorkflowSteps } from './store/steps.ts'
import { endWatches } from './store/triggers.ts'
import {
  createWorkflow,
  deleteDraftWorkflow,
  getWorkflow,
  listWorkflows,
  listWorkflowsNeeding,
  removeWorkflow,
  setExternalTrigger,
  updateWorkflow,
} from './store/workflows.ts'

/**
 * Answers for a failed call, in the shape that the channel has anyway: null for one thing, an
 * empty list for many, false for a yes or no. The caller therefore can't tell a failed list from
 * an empty one.
 */
const none = () => null
const nothing = () => []
const no = () => false

export function registerWorkflowHandlers(): void {
  handleOr('workflow:create', none, createWorkflow)
  handleOr('workflow:list', nothing, listWorkflows)
  handle('workflow:listStopped', listStoppedWorkflows)
  handle('workflow:listNews', listWaitingAndFailed)
  handleOr('workflow:get', none, getWorkflow)
  handleOr('workflow:update', none, (id, patch) => watched(updateWorkflow(id, patch)))
  // The runs are cancelled first, while the workflow they belong to is still stored.
  handleOr('workflow:delete', no, id => {
    cancelRunsOf(id)
    return removeWorkflow(id)
  })
  handleOr('workflow:promote', none, id => watched(promote(id)))
  handleOr('workflow:deleteDraft', no, deleteDraftWorkflow)

  handleOr('workflow:addStep', none, addWorkflowStep)
  handleOr('workflow:listSteps', nothing, getWorkflowSteps)
  handleOr('workflow:updateStep', none, saveStep)
  handleOr('workflow:deleteStep', no, deleteStep)
  // The explicit true marks success, because a failure is answered with false.
  handleOr('workflow:reorderSteps', no, (workflowId, orderedIds) => {
    reorderWorkflowSteps(workflowId, orderedIds)
    return true
  })

  handle('workflow:addEdge', addStepEdge)
  handleOr('workflow:listEdges', nothing, listWorkflowEdges)
  handleOr('workflow:listStepEdges', nothing, listStepEdges)
  handle('workflow:updateEdge', updateStepEdge)
  handleOr('workflow:deleteEdge', no, deleteStepEdge)
  handle('workflow:draw', drawWorkflow)

  endWithTask(cancelRunWith)
  // The kind of start is fixed here, so a caller chooses the workflow and the project but can't
  // pass for another trigger.
  handle('workflow:run', (id, projectId) => triggerWorkflow(id, 'manual', null, undefined, projectId))
  handle('workflow:runAgain', runAgain)
  handle('workflow:approve', approveWaitingStep)
  handle('workflow:skip', taskId => answerWaitingStep(taskId, { kind: 'skip' }))
  handle('workflow:cancel', taskId => answerWaitingStep(taskId, { kind: 'cancel' }))
  handle('workflow:overrideBranch', overrideBranch)
  handleOr('workflow:getActivePending', nothing, getActivePending)
  handleOr('workflow:listRuns', nothing, listWorkflowRuns)
  handle('workflow:listUnderWay', listRunsUnderWay)
  handle('workflow:cancelRun', cancelRun)
  handle('workflow:whyStuck', whyStuck)
  handle('workflow:listNeeding', id => listWorkflowsNeeding(id).map(workflowTitle))
  handleOr('workflow:getRunTasks', nothing, getWorkflowRunTasks)

  handleOr(
    'workflow:setSchedule',
    error => ({ ok: false, nextRunAt: null, error }),
    (id, schedule) => ({ ok: true, nextRunAt: setWorkflowSchedule(id, schedule) }),
  )
  handleOr(
    'workflow:setExternalTrigger',
    error => ({ ok: false, error }),
    async (id, connectorAccountId, config) => {
      // The new trigger is stored before the old watches end and new ones begin, so that watching
      // starts from the new settings. Only the first problem is reported, and it doesn't change
      // ok, which says whether there was a workflow to update: { ok: true, workflow, error } is a
      // possible answer.
      const workflow = setExternalTrigger(id, connectorAccountId, config)
      endWatches(id)
      const [error] = await beginWatching(id)
      return { ok: workflow !== null, workflow, ...(error && { error }) }
    },
  )
  handle('workflow:pollNow', async () => {
    // Problems don't make ok false. The key is left out when there are none, so its presence alone
    // tells the caller that something went wrong.
    const problems = await pollOnce(true)
    return { ok: true, ...(problems.length > 0 && { problems }) }
  })
  handleOr(
    'workflow:clearExternalTrigger',
    error => ({ ok: false, error }),
    id => {
      // Type, account and settings are reset in one patch, so that a manual workflow doesn't keep
      // the account of its former trigger.
      const manual = { triggerType: 'manual', connectorAccountId: null, connectorConfig: null } as const
      const workflow = updateWorkflow(id, manual)
      return { ok: workflow !== null, workflow }
    },
  )
  registerDraftHandlers()
}

/** Begins to watch for a workflow that was just switched on. The answer doesn't wait for that. */
function watched(workflow: Workflow | null): Workflow | null {
  // The problems that beginWatching resolves to are dropped here, since the reply has already gone
  // its way.
  if (workflow) void beginWatching(workflow.id)
  return workflow
}
