/*
 * Brings the tables about agents up to date at a start, and puts an `agents` table aside that
 * can't be. `setAsideUnfitAgents` has to come first: `prepareAgentTables` leaves an existing table
 * in place and adds only the columns listed for it, and `role_data` isn't among them.
 */
import { db } from '../db.ts'
import { addColumns, columnsOf } from './columns.ts'

export function prepareAgentTables(): void {
  // Can run at every start: what exists is kept, and the single row of settings is inserted only
  // while it is lacking.
  db.exec(`
    CREATE TABLE IF NOT EXISTS agents (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL REFERENCES workspaces (id),
      name TEXT NOT NULL,
      icon TEXT NOT NULL DEFAULT '🤖',
      color TEXT NOT NULL DEFAULT '#6366f1',
      role_data TEXT NOT NULL DEFAULT '{}',
      profile_data TEXT NOT NULL DEFAULT '{}',
      ai_permissions TEXT NOT NULL DEFAULT '{}',
      app_permissions TEXT NOT NULL DEFAULT '[]',
      system_prompt TEXT NOT NULL DEFAULT '',
      status TEXT NOT NULL DEFAULT 'idle',
      meta TEXT NOT NULL DEFAULT '{}'
    );
    CREATE TABLE IF NOT EXISTS memory_manager_config (
      id TEXT PRIMARY KEY DEFAULT 'singleton',
      agent_name TEXT NOT NULL DEFAULT 'Dadoz',
      personality TEXT NOT NULL DEFAULT 'concise',
      memory_policy TEXT NOT NULL DEFAULT 'Never store credentials. Always tag by agent and topic. Write summaries a non-technical user can understand.',
      created_at TEXT DEFAULT CURRENT_TIMESTAMP,
      onboarding_complete INTEGER DEFAULT 0
    );
    INSERT INTO memory_manager_config (id) VALUES ('singleton') ON CONFLICT (id) DO NOTHING;
    CREATE TABLE IF NOT EXISTS agent_anomaly_flags (
      id TEXT PRIMARY KEY,
      source_agent_id TEXT NOT NULL,
      target_agent_id TEXT NOT NULL,
      flagged_entry TEXT NOT NULL,
      reason TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'open',
      created_at TEXT NOT NULL
    );
    CREATE TABLE IF NOT EXISTS agent_outcomes (
      id TEXT PRIMARY KEY,
      agent_id TEXT NOT NULL,
      task_id TEXT,
      task_text TEXT,
      outcome TEXT NOT NULL,
      rejection_category TEXT,
      note TEXT,
      created_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_agent_outcomes_agent ON agent_outcomes (agent_id, id);
  `)

  // SQLite adds a NOT NULL column only with a default that isn't null, which the rows already
  // there then show.
  addColumns('agents', {
    web_platform_permissions: "TEXT NOT NULL DEFAULT '[]'",
    trust_mode: "TEXT DEFAULT 'supervised'",
    tasks_completed: 'INTEGER DEFAULT 0',
    tasks_approved: 'INTEGER DEFAULT 0',
    tasks_revised: 'INTEGER DEFAULT 0',
    tasks_rejected: 'INTEGER DEFAULT 0',
    trust_suggestion: 'TEXT DEFAULT NULL',
    trust_suggested_at: 'TEXT DEFAULT NULL',
    tasks_rejected_wrong_intent: 'INTEGER DEFAULT 0',
    tasks_rejected_workflow_skip: 'INTEGER DEFAULT 0',
    tasks_rejected_quality: 'INTEGER DEFAULT 0',
    privileged_roles: 'TEXT DEFAULT NULL',
  })
}

/**
 * Keeps the agents of a version whose table can't be brought up to date, under another name. Other tables must go on
 * referring to `agents`. That takes two settings, which can't be changed inside a transaction.
 */
export function setAsideUnfitAgents(): void {
  const columns = columnsOf('agents')
  // No columns means no table, as in a new database. `role_data` tells a table that can be kept
  // from one that can't.
  if (columns.length === 0 || columns.includes('role_data')) return

  let n = 1
  // Takes the first free number: with `agents_old_1` and `agents_old_2` there, it ends at 3.
  while (columnsOf(`agents_old_${n}`).length > 0) n++
  // Otherwise SQLite would rewrite the references in other tables to the new name, and their rows
  // would depend on the agents put aside.
  db.exec('PRAGMA foreign_keys = OFF; PRAGMA legacy_alter_table = ON')
  try {
    db.exec(`ALTER TABLE agents RENAME TO agents_old_${n}`)
  } finally {
    // Also after a failed renaming, since the same connection goes on being used and would no
    // longer check references.
    db.exec('PRAGMA legacy_alter_table = OFF; PRAGMA foreign_keys = ON')
  }
  console.warn(`[Migration] The agents of an earlier version are kept in the table agents_old_${n}`)
}
