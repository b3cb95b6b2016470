import type {
  OkResult,
  StepEdge,
  Task,
  TaskPatch,
  TaskStatus,
  WorkflowRun,
  WorkflowStep,
} from '../../../../contract/index.ts'
import { markOfWork } from '../../../../contract/naming.ts'
import { ExplainedError, forUser } from '../../../frame/errors/index.ts'
import { addEvent } from '../../../frame/events/index.ts'
import { DEFAULT_WS_ID, db, writeWhenRoom } from '../../../frame/storage/index.ts'
import { cancelTask, expectWork } from '../../../frame/work/index.ts'
import { incrementAgentTaskCount } from '../../../records/agents/index.ts'
import { getActiveContext } from '../../../records/organisation/index.ts'
import { endTask, getTask, getWorkflowRunTasks, updateTask } from '../../../records/tasks/index.ts'
import { endWriting } from '../../dispatch/index.ts'
import { requireUnpaused } from '../../hr/index.ts'
import {
  changesMadeByRun,
  createWorkflowRun,
  deleteJoinState,
  getWorkflowRun,
  listActiveWorkflowRuns,
  markOfRun,
  persistJoinParent,
  updateWorkflowRun,
} from '../store/runs.ts'
import { deleteWorkflowStep, getWorkflowStep, getWorkflowSteps } from '../store/steps.ts'
import { getWorkflow } from '../store/workflows.ts'
import { RunCancelled, resolvePendingApproval } from './answers.ts'
import { countStartAndCheck, type Rounds } from './endless.ts'
import { doJob, type Outcome } from './job.ts'
import { disconnectedSteps, handoffFrom, jobsAtJoin, jobsThatWaited, whyNeverBegun } from './joins.ts'
import { findCircle, whatWorkflowLacks } from './lacks.ts'
import { goLive, liveRuns, liveRunsOf, type Run, tellWindows } from './live.ts'
import { agentOf, type Job, newJob } from './newJob.ts'
import { isJoin, isRoot, nameOfStep, stepById, stepOfTask } from './plan.ts'

/** Why a run has failed. */
interface Failure {
  readonly error: string
  /** The task that has failed, if it was one. */
  readonly taskId?: string | null
  readonly reason?: 'unsupported-topology' | 'cancelled'
}

/** Whether strangers may have written the text that a run starts with. If so, no model takes it for the user's request. */
const STARTS_WITH_OUTSIDE_TEXT: Readonly<Record<WorkflowRun['triggeredBy'], boolean>> = {
  manual: false,
  scheduled: false,
  workflow: false,
  external_event: true,
}

const CANCELLED: Failure = { error: new RunCancelled().sentence, reason: 'cancelled' }

/** The states in which a task stands still. When the run ends, it ends too. */
const WAITING: readonly TaskStatus[] = ['pending', 'paused_approval', 'paused_decision', 'waiting_join']

/**
 * Starts a run, and answers before its steps have done anything. What `record` writes is stored with it or not at all.
 * `rounds`: how often the workflows have begun that have led to it.
 */
export function triggerWorkflow(
  workflowId: string,
  triggeredBy: WorkflowRun['triggeredBy'],
  context: string | null = null,
  record: (runId: string) => void = () => {},
  projectId = triggeredBy === 'manual' ? getActiveContext().projectId : null,
  rounds?: Rounds,
): OkResult<{ runId: string }> {
  try {
    const stored = db.transaction(() => {
      const run = storeRun(workflowId, triggeredBy, context)
      record(run.id)
      return run
    })
    begin(stored, projectId, rounds)
    return { ok: true, runId: stored.id }
  } catch (error) {
    return { ok: false, error: forUser(error, 'workflow:run') }
  }
}

/** Fails if the workflow can't start now. */
function storeRun(
  workflowId: string,
  triggeredBy: WorkflowRun['triggeredBy'],
  context: string | null,
): WorkflowRun {
  expectWork()
  const workflow = getWorkflow(workflowId)
  if (!workflow) throw new ExplainedError(`Workflow ${workflowId} not found`)
  if (workflow.status === 'draft') {
    const isSuggested = getWorkflowSteps(workflowId).some(
      step => step.agentSuggested || step.capabilitySuggested,
    )
    const first = isSuggested ? 'Open each highlighted step and save it. Then press' : 'Press'
    throw new ExplainedError(`This workflow is still a draft. ${first} SAVE WORKFLOW, and run it.`)
  }
  // Another run of a study is HR's work, too.
  if (workflow.study) requireUnpaused()
  const lack = whatWorkflowLacks(workflowId)
  if (lack) throw new ExplainedError(lack)
  return createWorkflowRun(workflowId, triggeredBy, context)
}

function begin(stored: WorkflowRun, projectId: string | null, rounds: Rounds = new Map()): void {
  const { workflowId, triggeredBy, triggerContext: context } = stored
  const run = goLive(stored, projectId, rounds)
  const { plan } = run
  const handoff = { text: context ?? '', isFromOutside: STARTS_WITH_OUTSIDE_TEXT[triggeredBy] }
  tellWindows(run, { type: 'runStarted' })
  const cycle = findCircle(workflowId)
  const endless = countStartAndCheck(rounds, workflowId)
  const roots = plan.steps.filter(step => isRoot(plan, step))
  const idle = roots.find(({ instructionTemplate }) => !context && !instructionTemplate.trim())
  if (cycle) endRun(run, { error: cycle, reason: 'unsupported-topology' })
  else if (endless) endRun(run, { error: endless })
  else if (idle)
    endRun(run, { error: `“${nameOfStep(idle)}” has no instruction: say what its agent is to do.` })
  else goOn(run, () => roots.map(step => newJob(run, step, agentOf(step), handoff)))
}

/**
 * Starts a failed run again from its first step, with what had started it, such as a mail. This is only possible once,
 * or the mail would be answered twice.
 */
export function runAgain(earlierId: string): OkResult<{ runId: string }> {
  const earlier = getWorkflowRun(earlierId)
  if (!earlier) return { ok: false, error: 'This run was deleted with its workflow.' }
  const { workflowId, triggeredBy, triggerContext, repeatedBy } = earlier
  if (repeatedBy) return { ok: false, error: 'It was run again already. That run is in the history, too.' }
  const tasks = getWorkflowRunTasks(earlierId)
  // Nobody knows yet what it will have sent.
  if (tasks.some(({ status }) => status === 'running')) {
    return { ok: false, error: 'One of its steps is still at work. Run it again once that has ended.' }
  }
  const projectId = tasks[0]?.meta.step?.projectId
  const record = (runId: string) => updateWorkflowRun(earlierId, { repeatedBy: runId })
  return triggerWorkflow(workflowId, triggeredBy, triggerContext, record, projectId)
}

/** Starts these jobs, stored in one piece. Where there are none, the run is at its end. */
function goOn(run: Run, next: () => readonly Job[]): void {
  try {
    for (const job of db.transaction(next)) void start(run, job)
    if (run.jobs === 0) endRun(run)
  } catch (error) {
    endRun(run, { error: forUser(error, 'workflow run') })
  }
}

/** The run ends with the last job, or with the first that fails. */
async function start(run: Run, job: Job): Promise<void> {
  const { id: taskId } = job.task
  let outcome: Outcome | null = null
  run.jobs++
  try {
    outcome = await doJob(run, job)
    if (outcome) conclude(run, job, outcome)
  } catch (error) {
    // The step itself has ended, even if no other can follow.
    if (outcome && !run.hasEnded) tellEnd(run, job, outcome)
    fail(run, taskId, error, outcome?.patch)
  } finally {
    endWriting(taskId)
    run.jobs--
    if (run.jobs === 0 && !run.hasEnded) goOn(run, () => jobsThatWaited(run))
  }
}

/** Ends a run with an error. What a model had written is kept. If the step itself was finished, it hasn't failed. */
function fail(run: Run, taskId: string, reason: unknown, done?: TaskPatch): void {
  const isCancelled = reason instanceof RunCancelled
  const error = isCancelled ? reason.sentence : forUser(reason, 'workflow step')
  const written = endWriting(taskId)
  const failed: TaskPatch = {
    status: isCancelled ? 'cancelled' : 'error',
    error,
    completedAt: now(),
    ...(written && { result: written }),
  }
  endTask(taskId, { ...done, ...failed }, () => updateTask(taskId, done ?? failed))
  endRun(run, isCancelled ? CANCELLED : { error, taskId: done ? null : taskId })
}

/** Stores what has come of a step together with all that follows from it, so that no crash can part them. */
function conclude(run: Run, job: Job, outcome: Outcome): void {
  const { step, task } = job
  const { patch, output, edges } = outcome
  const { next, others } = db.transaction(() => {
    // While it waited, the user may have given the step to another agent.
    const { agentId } = updateTask(task.id, patch) ?? task
    // What an agent does only to learn is no task that it has finished for the user.
    if (patch.status === 'done' && !task.meta.step?.study) incrementAgentTaskCount(agentId)
    const followed = run.hasEnded ? [] : edges
    return {
      next: followed.flatMap(edge => follow(run, step, output, edge)),
      others: followed.flatMap(({ toWorkflowId }) => (toWorkflowId ? storeOther(toWorkflowId) : [])),
    }
  })
  if (run.hasEnded) return
  tellEnd(run, job, outcome)
  for (const other of others) begin(other, run.projectId, run.rounds)
  for (const each of next) void start(run, each)
}

/** A run of another workflow. If that can't start, it is noted in the event log, since nobody may be there to read it. */
function storeOther(workflowId: string): WorkflowRun[] {
  try {
    return [storeRun(workflowId, 'workflow', null)]
  } catch (error) {
    const payload = { workflow: getWorkflow(workflowId)?.name, error: forUser(error, 'workflow:run') }
    addEvent({ workspaceId: DEFAULT_WS_ID, type: 'runFailed', payload })
    return []
  }
}

function tellEnd(run: Run, { step, task }: Job, { patch }: Outcome): void {
  const ended = { ...(getTask(task.id) ?? task), ...patch }
  const moment = { taskId: task.id, stepOrder: step.stepOrder }
  if (ended.status === 'done') tellWindows(run, { type: 'stepCompleted', mark: markOfWork(ended), ...moment })
  else tellWindows(run, { type: 'stepSkipped', ...moment })
}

/** The job that a way leads to, if its time has come. */
function follow(run: Run, from: WorkflowStep, output: string, { toStepId, toWorkflowId }: StepEdge): Job[] {
  if (toWorkflowId || !toStepId) return []
  const { plan } = run
  const step = stepById(plan, toStepId)
  if (!step) throw new ExplainedError(`Edge target step "${toStepId}" not found`)
  if (!isJoin(plan, step) && !run.tasks.has(step.id)) {
    return [
      newJob(run, step, agentOf(step), {
        text: output,
        ...handoffFrom(run, [{ parentStepId: from.id, result: output }]),
      }),
    ]
  }
  persistJoinParent(run.id, step.id, from.id, output)
  return jobsAtJoin(run, step)
}

/**
 * However a run ends, it ends here, once, and none of its tasks waits any longer. Steps at work finish theirs, unless it
 * is their user who ends it.
 */
function endRun(run: Run, failure?: Failure): void {
  if (run.hasEnded) return
  run.hasEnded = true
  liveRuns.delete(run.id)
  const waiting = getWorkflowRunTasks(run.id, ...WAITING).map(task => ({
    id: task.id,
    error: whyNotBegun(run, task, failure),
  }))
  const unreached = failure ? '' : [...waiting.map(({ error }) => error), ...whatWasLeftOut(run)].join(' ')
  const remark = failure?.error || unreached || null
  const mark = failure ? undefined : markOfRun(run.id)
  writeWhenRoom(`the end of run ${run.id}`, () =>
    db.transaction(() => {
      const end = { completedAt: now(), pendingTaskId: null, pendingDecisionBranch: null }
      updateWorkflowRun(run.id, { ...end, status: failure ? 'failed' : 'completed', remark })
      for (const { id, error } of waiting) {
        updateTask(id, { status: 'cancelled', completedAt: now(), error })
      }
      deleteJoinState(run.id)
      const error = [remark, ...(failure ? changesMadeByRun(run.id) : [])].filter(Boolean).join(' ')
      const payload = { workflow: run.workflowName, mark, ...(error && { error }) }
      const type = failure ? 'runFailed' : unreached ? 'runIncomplete' : 'runCompleted'
      addEvent({ workspaceId: DEFAULT_WS_ID, type, payload })
    }),
  )
  if (failure) tellWindows(run, { type: 'runFailed', taskId: null, ...failure })
  else tellWindows(run, { type: 'runCompleted', mark, ...(unreached && { unreached }) })
  for (const { id } of waiting) resolvePendingApproval(id, { kind: 'cancel' })
  if (failure?.reason === 'cancelled') {
    for (const taskId of run.tasks.values()) cancelTask(taskId)
  }
}

function whatWasLeftOut(run: Run): string[] {
  const names = disconnectedSteps(run).map(name => `“${name}”`)
  if (names.length === 0) return []
  return [
    `${names.join(', ')} never began: the steps were connected in another way while the run was under way. Run the workflow again.`,
  ]
}

function whyNotBegun(run: Run, task: Task, failure?: Failure): string {
  if (!failure) return whyNeverBegun(run, task)
  return failure.taskId
    ? 'This step did not begin, since another one of its workflow has failed.'
    : failure.error
}

export function cancelRunsOf(workflowId: string): void {
  for (const run of liveRunsOf(workflowId)) endRun(run, CANCELLED)
}

/** Ends all lessons, also those that were run again by hand. */
export function cancelStudies(): void {
  for (const run of [...liveRuns.values()]) if (run.learner !== undefined) endRun(run, CANCELLED)
}

/** Deletes a step. Runs that are working at it or wait there are ended. */
export function deleteStep(id: string): boolean {
  for (const run of liveRunsOf(getWorkflowStep(id)?.workflowId ?? '')) {
    const task = getTask(run.tasks.get(id) ?? '')
    if (task?.status === 'waiting_join') {
      const error = 'This step was deleted from its workflow before it began.'
      updateTask(task.id, { status: 'cancelled', completedAt: now(), error })
    } else if (task) cancelRunWith(task.id)
  }
  return deleteWorkflowStep(id)
}

export function cancelRun(id: string): boolean {
  const run = liveRuns.get(id)
  if (run) endRun(run, CANCELLED)
  return run !== undefined
}

/** Ends the run in which the task is at work or waits, and answers whether there was one. */
export function cancelRunWith(taskId: string): boolean {
  const { workflowRunId, status } = getTask(taskId) ?? {}
  const run = liveRuns.get(workflowRunId ?? '')
  if (!run || !status || !['running', ...WAITING].includes(status)) return false
  endRun(run, CANCELLED)
  return true
}

/** The start-up step: runs in which nothing was at work go on where they waited. The others have failed. */
export function rehydrateActiveRuns(): void {
  const runs = listActiveWorkflowRuns()
  if (runs.length > 0) console.log(`[Workflow] Rehydrating ${runs.length} active run(s)…`)
  for (const stored of runs) {
    try {
      restore(stored)
    } catch (error) {
      console.error(`[Workflow] Run ${stored.id} could not be restored:`, error)
    }
  }
}

function restore(stored: WorkflowRun): void {
  const tasks = getWorkflowRunTasks(stored.id).map(withOpenQuestion)
  const run = goLive(stored, tasks[0]?.meta.step?.projectId ?? null)
  for (const task of tasks) {
    const id = task.meta.step?.id ?? stepOfTask(run.plan, task)?.id
    if (id) run.tasks.set(id, task.id)
  }
  const error = whyLost(tasks)
  if (error) endRun(run, { error })
  else {
    const paused = tasks.filter(({ status }) => status === 'paused_approval' || status === 'paused_decision')
    for (const { id } of paused) run.told.add(id)
    goOn(run, () => (paused.length > 0 ? paused.map(task => jobAgain(run, task)) : jobsThatWaited(run)))
  }
}

/** A step that had only asked the user in a box when the application ended. It goes on waiting in Approvals. */
const withOpenQuestion = (task: Task): Task =>
  (task.status === 'error' &&
    task.meta.asks &&
    updateTask(task.id, { status: 'paused_approval', error: null, completedAt: null })) ||
  task

function whyLost(tasks: readonly Task[]): string | undefined {
  const wasAtWork = tasks.some(task => ['pending', 'running', 'error'].includes(task.status))
  // A run without any task had only just begun.
  return wasAtWork || tasks.length === 0 ? 'Task interrupted — app was closed during execution.' : undefined
}

function jobAgain({ plan }: Run, task: Task): Job {
  const step = stepOfTask(plan, task)
  if (!step) throw new ExplainedError('The step that waited was deleted from the workflow.')
  return { step, agent: agentOf(step), task }
}

const now = () => new Date().toISOString()
