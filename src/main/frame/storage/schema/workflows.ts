/*
 * Creates the tables for workflows, their steps and edges, their runs and the state of their
 * triggers, then adds later columns and gives a name to each step that has none. Most child rows
 * hang on a workflow, step or run by cascade, so deleting the parent clears them while foreign
 * keys are enforced. Naming comes last because it reads and writes columns that addColumns
 * supplies.
 */
import { db } from '../db.ts'
import { addColumns } from './columns.ts'

export function prepareWorkflowTables(): void {
  // An edge goes when the step it leaves from is deleted, but only loses its target when that
  // target is deleted, so readers must expect an edge whose targets are both NULL. The unique key
  // of connector_seen_events lets an event be recorded once per workflow, and the same event may
  // still be recorded for another. The primary key of workflow_join_state keeps one result per
  // parent of a step within a run.
  db.exec(`
    CREATE TABLE IF NOT EXISTS workflows (
      id TEXT PRIMARY KEY,
      name TEXT NOT NULL,
      description TEXT NOT NULL DEFAULT '',
      created_at TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'active',
      trigger_type TEXT NOT NULL DEFAULT 'manual',
      schedule_cron TEXT,
      next_run_at TEXT
    );
    CREATE TABLE IF NOT EXISTS workflow_steps (
      id TEXT PRIMARY KEY,
      workflow_id TEXT NOT NULL REFERENCES workflows (id) ON DELETE CASCADE,
      step_order INTEGER NOT NULL,
      agent_id TEXT NOT NULL,
      instruction_template TEXT NOT NULL,
      output_type TEXT NOT NULL DEFAULT 'Text'
    );
    CREATE INDEX IF NOT EXISTS idx_wf_steps_workflow ON workflow_steps (workflow_id, step_order);
    CREATE TABLE IF NOT EXISTS workflow_runs (
      id TEXT PRIMARY KEY,
      workflow_id TEXT NOT NULL REFERENCES workflows (id) ON DELETE CASCADE,
      started_at TEXT NOT NULL,
      completed_at TEXT,
      status TEXT NOT NULL DEFAULT 'running',
      triggered_by TEXT NOT NULL DEFAULT 'manual',
      current_step_order INTEGER,
      pending_task_id TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_wf_runs_workflow ON workflow_runs (workflow_id, started_at DESC);
    CREATE TABLE IF NOT EXISTS workflow_step_edges (
      id TEXT PRIMARY KEY,
      from_step_id TEXT NOT NULL REFERENCES workflow_steps (id) ON DELETE CASCADE,
      to_step_id TEXT REFERENCES workflow_steps (id) ON DELETE SET NULL,
      to_workflow_id TEXT REFERENCES workflows (id) ON DELETE SET NULL,
      branch_label TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_wf_edges_from ON workflow_step_edges (from_step_id);
    CREATE TABLE IF NOT EXISTS connector_seen_events (
      id TEXT PRIMARY KEY,
      workflow_id TEXT NOT NULL REFERENCES workflows (id) ON DELETE CASCADE,
      event_id TEXT NOT NULL,
      seen_at TEXT NOT NULL,
      UNIQUE (workflow_id, event_id)
    );
    CREATE INDEX IF NOT EXISTS idx_seen_events_workflow ON connector_seen_events (workflow_id);
    CREATE TABLE IF NOT EXISTS connector_watches (
      workflow_id TEXT NOT NULL REFERENCES workflows (id) ON DELETE CASCADE,
      source TEXT NOT NULL,
      began_at TEXT NOT NULL,
      checked_at TEXT NOT NULL,
      PRIMARY KEY (workflow_id, source)
    );
    CREATE TABLE IF NOT EXISTS workflow_join_state (
      run_id TEXT NOT NULL REFERENCES workflow_runs (id) ON DELETE CASCADE,
      step_id TEXT NOT NULL,
      parent_step_id TEXT NOT NULL,
      result TEXT NOT NULL DEFAULT '',
      recorded_at TEXT NOT NULL,
      PRIMARY KEY (run_id, step_id, parent_step_id)
    );
    CREATE INDEX IF NOT EXISTS idx_wf_join_state_run ON workflow_join_state (run_id, step_id);
    CREATE TABLE IF NOT EXISTS sheets_trigger_snapshots (
      workflow_id TEXT PRIMARY KEY,
      spreadsheet_id TEXT NOT NULL,
      sheet_range TEXT NOT NULL,
      last_row_count INTEGER NOT NULL DEFAULT 0,
      last_rows_json TEXT NOT NULL DEFAULT '[]',
      last_checked_at TEXT NOT NULL
    );
  `)

  // The empty default of name is also the mark by which nameSteps finds steps of earlier versions.
  addColumns('workflow_steps', {
    node_type: "TEXT NOT NULL DEFAULT 'action'",
    store_to_memory: 'INTEGER NOT NULL DEFAULT 0',
    canvas_x: 'REAL',
    canvas_y: 'REAL',
    name: "TEXT NOT NULL DEFAULT ''",
    join_mode: "TEXT NOT NULL DEFAULT 'all'",
    step_config: 'TEXT',
    agent_suggested: 'INTEGER NOT NULL DEFAULT 0',
    capability_suggested: 'INTEGER NOT NULL DEFAULT 0',
    comes_from: 'TEXT',
  })
  addColumns('workflow_step_edges', { in_order: 'INTEGER NOT NULL DEFAULT 0' })
  addColumns('workflow_runs', {
    pending_decision_branch: 'TEXT',
    trigger_context: 'TEXT',
    remark: 'TEXT',
    repeated_by: 'TEXT',
    has_lost_changes: 'INTEGER NOT NULL DEFAULT 0',
  })
  // Stands after addColumns because repeated_by is one of the added columns. The index holds only
  // runs that have a value there, which keeps it small.
  db.exec(
    'CREATE INDEX IF NOT EXISTS idx_wf_runs_repeated_by ON workflow_runs (repeated_by) WHERE repeated_by IS NOT NULL',
  )
  addColumns('workflows', {
    connector_account_id: 'TEXT',
    connector_config: 'TEXT',
    generation_brief: 'TEXT',
    source: "TEXT NOT NULL DEFAULT 'manual'",
    forked_from_workflow_id: 'TEXT',
    study: 'TEXT',
  })
  nameSteps()
}

/**
 * Rows come back keyed by column name, so these fields must match the columns that nameSteps
 * selects.
 */
interface Step {
  readonly id: string
  readonly step_order: number
  readonly node_type: string
  readonly instruction_template: string
}

/**
 * Runs on every start but changes only steps whose name is empty. Since nameOf returns at least
 * one character, a step named once isn't picked up again, and later edits to its instruction leave
 * the name as it is.
 */
function nameSteps(): void {
  const unnamed = db.all<Step>(
    "SELECT id, step_order, node_type, instruction_template FROM workflow_steps WHERE name = ''",
  )
  for (const step of unnamed)
    db.run('UPDATE workflow_steps SET name = ? WHERE id = ?', [nameOf(step), step.id])
}

/**
 * Takes the instruction as the name if it has any text, cut when long. Otherwise it builds one
 * from the kind and position, such as 'Decision 3'; every node_type other than 'decision' counts
 * as an action.
 */
function nameOf(step: Step): string {
  // Spreading splits by code point, not by UTF-16 unit, so the cut can't leave half of an emoji's
  // surrogate pair.
  const characters = [...step.instruction_template.trim()]
  // 31 characters become 28 and an ellipsis, 29 in all, while 30 pass unchanged below.
  if (characters.length > 30) return `${characters.slice(0, 28).join('')}…`
  if (characters.length > 0) return characters.join('')
  return `${step.node_type === 'decision' ? 'Decision' : 'Action'} ${step.step_order}`
}
