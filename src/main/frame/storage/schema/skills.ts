/*
 * Creates the tables for installed skills, for the candidates found when a skill is sought, and
 * for approvals that are pending, then adds two later columns.
 */
import { db } from '../db.ts'
import { addColumns } from './columns.ts'

/** What agents have been taught to do, and what waits for the user's decision. */
export function prepareSkillTables(): void {
  // An agent can hold a given skill_id once, while different agents may each have it. In
  // pending_approvals, entity_table and entity_id together point at a record without a foreign
  // key. The unique key is kind and entity_id, without entity_table, so ids must differ between
  // tables that share a kind.
  db.exec(`
    CREATE TABLE IF NOT EXISTS installed_skills (
      id TEXT PRIMARY KEY,
      agent_id TEXT NOT NULL,
      skill_id TEXT NOT NULL,
      source_name TEXT NOT NULL,
      skill_source TEXT NOT NULL,
      slug TEXT NOT NULL,
      hash TEXT NOT NULL,
      install_dir TEXT NOT NULL,
      audit_snapshot_json TEXT NOT NULL,
      installed_at TEXT NOT NULL,
      UNIQUE (agent_id, skill_id)
    );
    CREATE TABLE IF NOT EXISTS skill_acquisition_sets (
      id TEXT PRIMARY KEY,
      session_id TEXT,
      query TEXT NOT NULL,
      agent_name TEXT,
      candidates_json TEXT NOT NULL,
      triage_json TEXT NOT NULL,
      dismissed_at TEXT,
      created_at TEXT NOT NULL
    );
    -- An index of records that wait for the user. Whether one still does is worked out from the record.
    CREATE TABLE IF NOT EXISTS pending_approvals (
      id TEXT PRIMARY KEY,
      kind TEXT NOT NULL,
      entity_table TEXT NOT NULL,
      entity_id TEXT NOT NULL,
      session_id TEXT,
      summary TEXT NOT NULL,
      durable INTEGER NOT NULL DEFAULT 1,
      created_at TEXT NOT NULL,
      UNIQUE (kind, entity_id)
    )`)
  // Both stay NULL for skills installed before these columns existed.
  addColumns('installed_skills', { pinned_commit: 'TEXT', catalog_hash_comparison: 'TEXT' })
}
