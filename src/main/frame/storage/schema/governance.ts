/*
 * Creates the tables for policies and their audit trail, logged trust decisions, grants, spared
 * actions, declined promotions and findings, then adds two later columns to one of them. Every
 * CREATE carries IF NOT EXISTS, so a repeated run leaves existing tables and rows alone. None of
 * these tables declares a foreign key: columns such as policy_id are plain text, and SQLite
 * neither checks them nor removes rows along with the record they name.
 */
import { db } from '../db.ts'
import { addColumns } from './columns.ts'

export function prepareGovernanceTables(): void {
  // The partial unique index on cu_class_grants allows one live grant for a workspace, class and
  // app, where live means that revoked_at is NULL. Setting revoked_at takes a row out of the
  // index, so a new grant for the same three values can be inserted while the old row stays as
  // history.
  db.exec(`
    CREATE TABLE IF NOT EXISTS policies (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL,
      title TEXT NOT NULL,
      scope TEXT NOT NULL DEFAULT '{}',
      content TEXT NOT NULL DEFAULT '{}',
      pros TEXT NOT NULL DEFAULT '[]',
      cons TEXT NOT NULL DEFAULT '[]',
      safest_path TEXT NOT NULL DEFAULT '',
      status TEXT NOT NULL DEFAULT 'proposed',
      proposed_at TEXT NOT NULL,
      ratified_at TEXT,
      revoked_at TEXT,
      proposed_by TEXT NOT NULL DEFAULT 'user',
      created_at TEXT NOT NULL
    );
    CREATE TABLE IF NOT EXISTS policy_audit (
      id TEXT PRIMARY KEY,
      policy_id TEXT NOT NULL,
      event_type TEXT NOT NULL,
      actor TEXT NOT NULL,
      content TEXT NOT NULL,
      policy_snapshot TEXT,
      created_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_policy_audit_policy ON policy_audit (policy_id);
    CREATE TABLE IF NOT EXISTS trust_evidence_log (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL,
      action_category TEXT NOT NULL,
      platform_id TEXT,
      capability_id TEXT,
      agent_id TEXT,
      decision TEXT NOT NULL,
      context TEXT NOT NULL DEFAULT '{}',
      created_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_trust_evidence_category ON trust_evidence_log (workspace_id, action_category);
    CREATE TABLE IF NOT EXISTS cu_class_grants (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL,
      action_class TEXT NOT NULL,
      target_app TEXT NOT NULL,
      granted_at TEXT NOT NULL,
      granted_task_id TEXT,
      revoked_at TEXT
    );
    CREATE UNIQUE INDEX IF NOT EXISTS idx_cu_class_grants_live
      ON cu_class_grants (workspace_id, action_class, target_app) WHERE revoked_at IS NULL;
    CREATE TABLE IF NOT EXISTS spared_actions (
      id TEXT PRIMARY KEY,
      credential_id TEXT NOT NULL,
      platform_id TEXT NOT NULL,
      action TEXT NOT NULL,
      spared_at TEXT NOT NULL,
      UNIQUE (credential_id, platform_id, action)
    );
    CREATE TABLE IF NOT EXISTS declined_promotions (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL,
      action_category TEXT NOT NULL,
      reason TEXT NOT NULL,
      declined_at TEXT NOT NULL
    );
    CREATE TABLE IF NOT EXISTS system_findings (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL,
      producer TEXT NOT NULL,
      kind TEXT NOT NULL,
      title TEXT NOT NULL,
      content_structured TEXT NOT NULL DEFAULT '{}',
      content_md TEXT NOT NULL,
      immutable INTEGER NOT NULL DEFAULT 0,
      status TEXT NOT NULL DEFAULT 'open',
      surfaced_at TEXT,
      created_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_system_findings_workspace ON system_findings (workspace_id, kind, status);
  `)
  // CREATE TABLE IF NOT EXISTS passes over a table that is already there, so new columns go
  // through here to reach older databases too. SQLite adds a NOT NULL column only with a default,
  // which existing rows then read.
  addColumns('spared_actions', {
    called: "TEXT NOT NULL DEFAULT ''",
    in_workflows: 'INTEGER NOT NULL DEFAULT 0',
  })
}
