/*
 * Creates the tables for clients, projects, tasks, memory entries and events, and converts waiting
 * questions of an older form. The order inside matters: tables first, then later columns, then the
 * indexes on those columns, and last the rewrite of rows. Tasks, memory entries and events refer
 * to workspaces, so with foreign keys enforced their rows need an existing workspace, and a
 * workspace can't be deleted while they point at it.
 */
import { db } from '../db.ts'
import { soundJson } from '../table.ts'
import { addColumns } from './columns.ts'

/**
 * The closing UPDATE splits the old text at its first line break. In 'Mira asks\nto: Ann\nbody:
 * Hi' the break is character 10, so the title is characters 1 to 9 and the remark starts at 11.
 * The char(10) appended for the search makes instr find a break even in a text of one line, which
 * then becomes the title whole. Afterwards asks is an object and no longer of type 'text', so the
 * next start passes over the row.
 */
export function prepareTaskTables(): void {
  // The row 'singleton' is inserted on every start, and ON CONFLICT DO NOTHING keeps the project
  // already chosen in it. Deleting a client deletes its projects and their assignments by cascade,
  // whereas active_context merely loses its project_id.
  db.exec(`
    CREATE TABLE IF NOT EXISTS clients (
      id TEXT PRIMARY KEY,
      name TEXT NOT NULL,
      color TEXT DEFAULT '#7c6af7',
      notes TEXT,
      created_at TEXT DEFAULT CURRENT_TIMESTAMP,
      archived INTEGER DEFAULT 0
    );
    CREATE TABLE IF NOT EXISTS projects (
      id TEXT PRIMARY KEY,
      client_id TEXT REFERENCES clients (id) ON DELETE CASCADE,
      name TEXT NOT NULL,
      description TEXT,
      color TEXT DEFAULT '#4a9eff',
      created_at TEXT DEFAULT CURRENT_TIMESTAMP,
      archived INTEGER DEFAULT 0
    );
    CREATE TABLE IF NOT EXISTS agent_project_assignments (
      agent_id TEXT NOT NULL,
      project_id TEXT NOT NULL REFERENCES projects (id) ON DELETE CASCADE,
      assigned_at TEXT DEFAULT CURRENT_TIMESTAMP,
      PRIMARY KEY (agent_id, project_id)
    );
    CREATE TABLE IF NOT EXISTS active_context (
      id TEXT PRIMARY KEY DEFAULT 'singleton',
      project_id TEXT REFERENCES projects (id) ON DELETE SET NULL,
      updated_at TEXT DEFAULT CURRENT_TIMESTAMP
    );
    INSERT INTO active_context (id) VALUES ('singleton') ON CONFLICT (id) DO NOTHING;

    CREATE TABLE IF NOT EXISTS tasks (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL REFERENCES workspaces (id),
      text TEXT NOT NULL,
      status TEXT NOT NULL DEFAULT 'pending',
      agent_id TEXT NOT NULL,
      agent_name TEXT NOT NULL,
      agent_color TEXT NOT NULL DEFAULT '#6366f1',
      result TEXT NOT NULL DEFAULT '',
      error TEXT,
      pipeline TEXT,
      created_at TEXT NOT NULL,
      started_at TEXT,
      completed_at TEXT,
      meta TEXT NOT NULL DEFAULT '{}'
    );
    CREATE INDEX IF NOT EXISTS idx_tasks_workspace ON tasks (workspace_id);
    CREATE INDEX IF NOT EXISTS idx_tasks_status ON tasks (status);
    CREATE INDEX IF NOT EXISTS idx_tasks_agent ON tasks (agent_id);
    CREATE INDEX IF NOT EXISTS idx_tasks_agent_created ON tasks (agent_id, created_at);
    CREATE INDEX IF NOT EXISTS idx_tasks_created ON tasks (created_at DESC);
    CREATE INDEX IF NOT EXISTS idx_tasks_workspace_created ON tasks (workspace_id, created_at DESC);

    CREATE TABLE IF NOT EXISTS memory_entries (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL REFERENCES workspaces (id),
      key TEXT NOT NULL,
      value TEXT NOT NULL,
      value_type TEXT NOT NULL DEFAULT 'string',
      scope TEXT NOT NULL DEFAULT 'global',
      agent_id TEXT,
      tags TEXT NOT NULL DEFAULT '[]',
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL,
      UNIQUE (workspace_id, key, scope, agent_id)
    );

    CREATE TABLE IF NOT EXISTS app_events (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL REFERENCES workspaces (id),
      type TEXT NOT NULL,
      payload TEXT NOT NULL DEFAULT '{}',
      timestamp TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_events_workspace ON app_events (workspace_id);
    CREATE INDEX IF NOT EXISTS idx_events_timestamp ON app_events (timestamp DESC);
    CREATE INDEX IF NOT EXISTS idx_events_workspace_timestamp ON app_events (workspace_id, timestamp DESC);
  `)

  // SQLite accepts an added column with REFERENCES, while foreign keys are enforced, only if its
  // default is NULL, so project_id has none. Deleting a project sets it back to NULL and keeps the
  // task.
  addColumns('tasks', {
    artifact_path: 'TEXT',
    project_id: 'TEXT REFERENCES projects (id) ON DELETE SET NULL',
    deleted_at: 'TEXT',
    flagged: 'INTEGER NOT NULL DEFAULT 0',
    flag_reason: 'TEXT',
    workflow_run_id: 'TEXT',
    workflow_step_order: 'INTEGER',
  })
  // Has to follow addColumns, because artifact_path, workflow_run_id and workflow_step_order don't
  // exist before it on a new database. Two of the indexes are on COALESCE(completed_at,
  // created_at), which places an unfinished task by its creation. SQLite uses them only for
  // queries that contain the same expression.
  db.exec(`
    CREATE INDEX IF NOT EXISTS idx_tasks_status_created ON tasks (workspace_id, status, created_at);
    CREATE INDEX IF NOT EXISTS idx_tasks_ended ON tasks (workspace_id, COALESCE(completed_at, created_at));
    CREATE INDEX IF NOT EXISTS idx_tasks_status_ended
      ON tasks (workspace_id, status, COALESCE(completed_at, created_at));
    CREATE INDEX IF NOT EXISTS idx_tasks_artifact ON tasks (artifact_path);
    CREATE INDEX IF NOT EXISTS idx_tasks_workflow_run ON tasks (workflow_run_id, workflow_step_order);
  `)
  // In earlier versions, the question of a step that waits was one text. Its first line said who is about to do what.
  db.exec(`
    UPDATE tasks SET meta = json_set(meta, '$.asks', json_object(
      'title', substr(meta ->> '$.asks', 1, instr((meta ->> '$.asks') || char(10), char(10)) - 1),
      'about', json('[]'), 'fields', json('[]'),
      'remarks', json_array(substr(meta ->> '$.asks', instr((meta ->> '$.asks') || char(10), char(10)) + 1))))
    WHERE status = 'paused_approval' AND json_type(${soundJson('meta')}, '$.asks') = 'text'
  `)
}
