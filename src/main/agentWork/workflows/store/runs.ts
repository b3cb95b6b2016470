/*
 * Keeps the record of workflow runs and answers what others ask of it: what a run has changed in
 * services, how it ended, when a schedule last started one, and which results a join has received.
 * A run is stored without its workflow's name, and `named` adds the present one whenever a whole
 * run is handed out. A run that was tried again points to its successor through `repeatedBy`, and
 * both the list of changes and the news follow that link. Task rows are read here directly by
 * their run id, while join results have a table of their own, under run and step.
 */
import { randomUUID } from 'node:crypto'
import type { PastRun, Task, WorkflowNews, WorkflowRun } from '../../../../contract/index.ts'
import { markOfWork, workflowTitle } from '../../../../contract/naming.ts'
import { DECLINED, RUN_CANCELLED } from '../../../../contract/workflows.ts'
import { db, soundJson, table, value } from '../../../frame/storage/index.ts'
import { getWorkflow } from './workflows.ts'

/**
 * The name is no column but looked up at each read, so old runs show a renamed workflow under its
 * new name.
 */
type StoredRun = Omit<WorkflowRun, 'workflowName'>

/**
 * What may change once a run has started. Its workflow, start time, trigger and context stay as
 * they were inserted.
 */
type RunPatch = Partial<
  Pick<
    StoredRun,
    | 'status'
    | 'completedAt'
    | 'currentStepOrder'
    | 'pendingTaskId'
    | 'pendingDecisionBranch'
    | 'remark'
    | 'repeatedBy'
  >
>

const runs = table<StoredRun>('workflow_runs', {
  id: value(),
  workflowId: value(),
  startedAt: value(),
  completedAt: value(),
  status: value(),
  triggeredBy: value(),
  currentStepOrder: value(),
  pendingTaskId: value(),
  pendingDecisionBranch: value(),
  triggerContext: value(),
  remark: value(),
  repeatedBy: value(),
})

/** A run with the workflow's present name. */
function named(run: StoredRun): WorkflowRun {
  const workflow = getWorkflow(run.workflowId)
  // A workflow that can't be found gives an empty name, so the run itself can still be read.
  return { ...run, workflowName: workflow ? workflowTitle(workflow) : '' }
}

/**
 * No status is passed in. A new run reads back as 'running'.
 */
export const createWorkflowRun = (
  workflowId: string,
  triggeredBy: WorkflowRun['triggeredBy'],
  triggerContext: string | null = null,
): WorkflowRun =>
  named(
    runs.insert({
      id: randomUUID(),
      workflowId,
      startedAt: new Date().toISOString(),
      triggeredBy,
      triggerContext,
    }),
  )

export function getWorkflowRun(id: string): WorkflowRun | null {
  const run = runs.get(id)
  return run && named(run)
}

/** The runs of a workflow, the newest first. */
export const listWorkflowRuns = (workflowId: string, limit = 20): PastRun[] =>
  runs
    .where({ workflowId }, 'ORDER BY started_at DESC, rowid DESC LIMIT ?', [limit])
    .map(run => ({ ...named(run), sent: changesMadeByRun(run.id), mark: markOfRun(run.id) }))

/**
 * Runs started by hand or by an event don't count. The start times are ISO strings in UTC, so
 * sorting them as text sorts them by time. Null means that the schedule has not started this
 * workflow yet, as far as its stored runs tell.
 */
export function lastScheduledStart(workflowId: string): Date | null {
  const [last] = runs.where({ workflowId, triggeredBy: 'scheduled' }, 'ORDER BY started_at DESC LIMIT 1')
  return last ? new Date(last.startedAt) : null
}

const META = soundJson('meta')

/** Reads no results, since they can be long. */
export function markOfRun(runId: string): string | undefined {
  const tasks = db.all<Pick<Task, 'status' | 'artifactPath'> & { readonly meta: string }>(
    `SELECT status, ${META} AS meta, artifact_path AS artifactPath FROM tasks WHERE workflow_run_id = ?`,
    [runId],
  )
  // `meta` arrives as text and is parsed for each task. A run without tasks calls `markOfWork`
  // with no arguments.
  return markOfWork(...tasks.map(({ meta, ...task }) => ({ ...task, meta: JSON.parse(meta) })))
}

/**
 * Comes last in `changesMadeByRun`, and once at most, however many runs of the chain have lost
 * changes. That chain leads backwards: if run A was repeated by B, asking for B also lists what A
 * changed, but asking for A leaves out B. `UNION` drops ids that were already found, so the
 * recursion ends even if runs pointed at each other.
 */
const NOT_KNOWN =
  'It has sent or changed something. Nobody knows any more what, since the task was deleted for good.'

/** What the steps of a run, and of those that it repeats, have changed in services or may have: a sentence each. */
export const changesMadeByRun = (runId: string): string[] =>
  db
    .all<{ readonly sentence: string }>(
      `WITH RECURSIVE tries (id) AS (VALUES (?1)
         UNION SELECT runs.id FROM workflow_runs AS runs JOIN tries ON runs.repeated_by = tries.id)
       SELECT * FROM (SELECT value AS sentence FROM tasks, json_each(json_insert(
         coalesce(${META} -> '$.changed', '[]'), '$[#]', ${META} ->> '$.unanswered'))
       WHERE workflow_run_id IN (SELECT id FROM tries) AND value IS NOT NULL ORDER BY tasks.rowid, key)
       UNION ALL SELECT ?2 WHERE EXISTS (
         SELECT 1 FROM workflow_runs WHERE id IN (SELECT id FROM tries) AND has_lost_changes)`,
      [runId, NOT_KNOWN],
    )
    .map(({ sentence }) => sentence)

/** For how long a mail whose run has failed is told of. Afterwards somebody has seen to it in another way. */
const REMEMBERED_MS = 3 * 24 * 3_600_000

/** By workflow id: what the user should look at. */
export function listWaitingAndFailed(): Record<string, WorkflowNews> {
  // The first case that fits wins: the latest run failed, then an older mail's run failed and was
  // not repeated, then the latest run left a remark. A run that the user cancelled fits none, and
  // a declined action is left out of the second case only. A null remark makes these comparisons
  // null, so it fits none either. The limit of three days also concerns the second case alone: a
  // failure 73 hours old is still told of while it is the latest run.
  const rows = db.all<WorkflowNews & { readonly id: string }>(
    `WITH asking AS (
       SELECT workflow_id, count(*) AS steps FROM tasks JOIN workflow_runs AS runs ON runs.id = workflow_run_id
       WHERE tasks.status IN ('paused_approval', 'paused_decision') GROUP BY workflow_id)
     SELECT workflows.id, coalesce(steps, 0) AS waiting,
       CASE WHEN last.status = 'failed' AND remark <> ?1 THEN 'failed'
         WHEN workflows.id IN (SELECT workflow_id FROM workflow_runs WHERE status = 'failed' AND repeated_by IS NULL
           AND triggered_by = 'external_event' AND remark <> ?1 AND instr(remark, ?3) = 0
           AND started_at > ?2) THEN 'one failed'
         WHEN remark <> ?1 THEN 'in part' END AS ended
     FROM workflows
     LEFT JOIN asking ON asking.workflow_id = workflows.id
     LEFT JOIN workflow_runs AS last ON last.id =
       (SELECT id FROM workflow_runs WHERE workflow_id = workflows.id ORDER BY started_at DESC, rowid DESC LIMIT 1)
     WHERE steps > 0 OR ended IS NOT NULL`,
    [RUN_CANCELLED, new Date(Date.now() - REMEMBERED_MS).toISOString(), DECLINED],
  )
  return Object.fromEntries(rows.map(({ id, waiting, ended }) => [id, { waiting, ended }]))
}

/** The runs that were under way when the application ended. */
export const listActiveWorkflowRuns = (): WorkflowRun[] =>
  runs.all("WHERE status NOT IN ('completed', 'failed')").map(named)

/** Changes a run. If it was deleted with its workflow, nothing happens. */
export function updateWorkflowRun(id: string, patch: RunPatch): void {
  runs.update(id, patch)
}

/** The results that a join has received, in their order. */
export const loadJoinState = (runId: string, stepId: string): { parentStepId: string; result: string }[] =>
  db.all(
    `SELECT parent_step_id AS parentStepId, result FROM workflow_join_state
     WHERE run_id = ? AND step_id = ? ORDER BY rowid`,
    [runId, stepId],
  )

/**
 * A parent that reports again replaces its result, but its row keeps its place. `loadJoinState`
 * therefore gives the order in which parents first arrived.
 */
export function persistJoinParent(runId: string, stepId: string, parentStepId: string, result: string): void {
  db.run(
    `INSERT INTO workflow_join_state (run_id, step_id, parent_step_id, result, recorded_at)
     VALUES (?, ?, ?, ?, ?)
     ON CONFLICT DO UPDATE SET result = excluded.result, recorded_at = excluded.recorded_at`,
    [runId, stepId, parentStepId, result, new Date().toISOString()],
  )
}

/**
 * Clears the results of all joins in the run, not of a single step.
 */
export function deleteJoinState(runId: string): void {
  db.run('DELETE FROM workflow_join_state WHERE run_id = ?', [runId])
}
