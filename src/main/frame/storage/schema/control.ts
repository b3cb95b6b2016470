/*
 * Makes the tables that record commands, actions on the screen, and the tasks and steps these
 * belong to, then adds the columns that existing tables lack. The tables have to come first: for a
 * missing one `addColumns` would find no columns and fail at altering it.
 */
import { db } from '../db.ts'
import { addColumns } from './columns.ts'

/** What agents did in the terminal and on the screen. */
export function prepareControlTables(): void {
  // The audit logs hold the ids of agents and workspaces without a reference, so an entry neither
  // needs those rows nor keeps them from being deleted. An iteration does refer to its task, which
  // has to be written first while foreign keys are checked. The indexes that end in `created_at
  // DESC` give the latest entries of one agent or workspace without sorting. Times are compared as
  // text there, so they have to be written in a form that sorts by time.
  db.exec(`
    CREATE TABLE IF NOT EXISTS command_audit_log (
      id TEXT PRIMARY KEY,
      agent_id TEXT NOT NULL,
      workspace_id TEXT NOT NULL,
      command TEXT NOT NULL,
      cwd TEXT NOT NULL,
      classification TEXT NOT NULL,
      outcome TEXT NOT NULL,
      approved_by_user INTEGER,
      exit_code INTEGER,
      created_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_cmd_audit_workspace ON command_audit_log (workspace_id, created_at DESC);
    CREATE INDEX IF NOT EXISTS idx_cmd_audit_agent ON command_audit_log (agent_id, created_at DESC);
    CREATE TABLE IF NOT EXISTS control_audit_log (
      id TEXT PRIMARY KEY,
      agent_id TEXT NOT NULL,
      workspace_id TEXT NOT NULL,
      target TEXT NOT NULL,
      action_type TEXT NOT NULL,
      params TEXT NOT NULL DEFAULT '{}',
      outcome TEXT NOT NULL,
      approved_by_user INTEGER,
      result TEXT,
      created_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_ctrl_audit_workspace ON control_audit_log (workspace_id, created_at DESC);
    CREATE INDEX IF NOT EXISTS idx_ctrl_audit_agent ON control_audit_log (agent_id, created_at DESC);
    CREATE TABLE IF NOT EXISTS control_tasks (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL REFERENCES workspaces (id),
      agent_id TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'planning',
      plan TEXT NOT NULL DEFAULT '',
      steps TEXT NOT NULL DEFAULT '[]',
      current_step INTEGER NOT NULL DEFAULT 0,
      error TEXT,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_ctrl_tasks_workspace ON control_tasks (workspace_id, status);
    CREATE TABLE IF NOT EXISTS computer_use_tasks (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL,
      agent_id TEXT NOT NULL,
      goal TEXT NOT NULL,
      target_app TEXT NOT NULL,
      tier INTEGER NOT NULL,
      model TEXT NOT NULL,
      mode TEXT NOT NULL,
      terminal_state TEXT,
      filesystem_expectation TEXT,
      expectation_result TEXT,
      iterations INTEGER NOT NULL DEFAULT 0,
      tokens_in INTEGER NOT NULL DEFAULT 0,
      tokens_out INTEGER NOT NULL DEFAULT 0,
      created_at TEXT NOT NULL,
      ended_at TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_cu_tasks_ws ON computer_use_tasks (workspace_id, created_at DESC);
    CREATE TABLE IF NOT EXISTS computer_use_iterations (
      id TEXT PRIMARY KEY,
      task_id TEXT NOT NULL REFERENCES computer_use_tasks (id),
      iteration_n INTEGER NOT NULL,
      ts TEXT NOT NULL,
      screenshot_path TEXT,
      ax_context_json TEXT,
      transform_json TEXT,
      action_type TEXT,
      action_params_json TEXT,
      model_rationale TEXT,
      guardrail_events_json TEXT,
      outcome TEXT,
      latency_ms INTEGER,
      tokens_in INTEGER,
      tokens_out INTEGER
    );
    CREATE INDEX IF NOT EXISTS idx_cu_iters_task ON computer_use_iterations (task_id, iteration_n);
  `)

  // Has no default, so entries from before the column show null.
  addColumns('command_audit_log', { terminal_bundle_id: 'TEXT' })
  // Null for entries already there, also for the latency: that is a value not recorded, not one of
  // 0 ms.
  addColumns('control_audit_log', {
    measured_frontmost: 'TEXT',
    measured_key_window: 'TEXT',
    verify_outcome: 'TEXT',
    verify_latency_ms: 'INTEGER',
  })
  // Here too the rows already there get null, so code that reads these has to reckon with a task
  // that has no consent or gate decision on record. `session_id` is plain text, and nothing checks
  // that such a session exists.
  addColumns('computer_use_tasks', {
    expectation_type: 'TEXT',
    consent: 'TEXT',
    effect: 'TEXT',
    computed_gate_decision: 'TEXT',
    actual_gate_applied: 'TEXT',
    session_id: 'TEXT',
  })
  // Unlike the token counts of a task, which start at 0, those of an iteration can be null. In SQL
  // a sum passes over null, but adding two columns gives null if one of them is.
  addColumns('computer_use_iterations', {
    cache_read_tokens: 'INTEGER',
    cache_creation_tokens: 'INTEGER',
    batch_id: 'TEXT',
  })
}
