/*
 * Makes the tables for the chief and the HR agent, fills in what existing rows lack, and then
 * gives the chief its fixed name. The tables `agents` and `app_prefs` have to exist before,
 * because the naming writes to both.
 */
import { db } from '../db.ts'
import { setAppPref } from '../prefs.ts'
import { CHIEF_NAME } from '../root.ts'
import { addColumns } from './columns.ts'

/** The chief with its conversations, and the HR agent's settings. */
export function prepareChiefTables(): void {
  // Messages whose session has no row of its own get one here, dated by their first and last
  // message: with messages at 9:00, 9:05 and 9:30, it is created at 9:00 and updated at 9:30.
  // Sessions that have a row are passed over, so a repeated start changes nothing.
  db.exec(`
    CREATE TABLE IF NOT EXISTS capability_query_log (
      id TEXT PRIMARY KEY,
      workspace_id TEXT NOT NULL,
      chief_agent_id TEXT NOT NULL,
      user_request TEXT NOT NULL,
      query_intent TEXT NOT NULL,
      top_record_ids TEXT NOT NULL DEFAULT '[]',
      top_record_titles TEXT NOT NULL DEFAULT '[]',
      timestamp TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_cap_query_timestamp ON capability_query_log (timestamp DESC);
    CREATE TABLE IF NOT EXISTS chief_config (
      id TEXT PRIMARY KEY DEFAULT 'singleton',
      agent_id TEXT,
      agent_name TEXT NOT NULL DEFAULT '',
      personality TEXT NOT NULL DEFAULT 'warm',
      seed_answers TEXT NOT NULL DEFAULT '{}',
      onboarding_complete INTEGER DEFAULT 0,
      created_at TEXT DEFAULT CURRENT_TIMESTAMP
    );
    INSERT INTO chief_config (id) VALUES ('singleton') ON CONFLICT (id) DO NOTHING;
    CREATE TABLE IF NOT EXISTS chief_conversations (
      id TEXT PRIMARY KEY,
      session_id TEXT NOT NULL,
      role TEXT NOT NULL,
      content TEXT NOT NULL,
      created_at TEXT NOT NULL
    );
    CREATE INDEX IF NOT EXISTS idx_chief_conv_session ON chief_conversations (session_id, created_at);
    CREATE TABLE IF NOT EXISTS chief_sessions (
      id TEXT PRIMARY KEY,
      title TEXT,
      created_at TEXT NOT NULL,
      updated_at TEXT NOT NULL,
      archived INTEGER NOT NULL DEFAULT 0,
      project_id TEXT
    );
    CREATE INDEX IF NOT EXISTS idx_chief_sessions_updated ON chief_sessions (updated_at DESC);
    INSERT INTO chief_sessions (id, created_at, updated_at)
      SELECT session_id, min(created_at), max(created_at) FROM chief_conversations
      WHERE session_id NOT IN (SELECT id FROM chief_sessions) GROUP BY session_id;
    CREATE TABLE IF NOT EXISTS hr_config (
      id TEXT PRIMARY KEY DEFAULT 'singleton',
      agent_id TEXT,
      agent_name TEXT NOT NULL DEFAULT '',
      onboarding_complete INTEGER DEFAULT 0,
      created_at TEXT DEFAULT CURRENT_TIMESTAMP
    );
    INSERT INTO hr_config (id) VALUES ('singleton') ON CONFLICT (id) DO NOTHING;
  `)

  addColumns('chief_conversations', {
    input_mode: "TEXT NOT NULL DEFAULT 'text'",
    actions_json: 'TEXT',
    event_json: 'TEXT',
    undone: 'TEXT',
    work_of: 'TEXT',
  })
  // The row of settings exists by now, and gets the 1 as well.
  addColumns('chief_config', { in_app_control: 'INTEGER NOT NULL DEFAULT 1' })
  // Has to follow the insertion of the row above, without which there is nothing to name.
  nameChief()
}

function nameChief(): void {
  const stored = db.get<{ agent_id: string | null; agent_name: string }>(
    "SELECT agent_id, agent_name FROM chief_config WHERE id = 'singleton'",
  )
  // Once the name is right, later starts end here, and the name in `agents` isn't compared.
  if (!stored || stored.agent_name === CHIEF_NAME) return
  // A new row has an empty name, so there is no earlier one to remember.
  if (stored.agent_name) {
    // Kept before the update below overwrites it. If the start breaks off in between, the next one
    // still finds the earlier name and does both again.
    setAppPref('chief_renamed_from', stored.agent_name)
    console.log(`[Migration] Chief renamed: '${stored.agent_name}' → '${CHIEF_NAME}'`)
  }
  db.run("UPDATE chief_config SET agent_name = ? WHERE id = 'singleton'", [CHIEF_NAME])
  // Without an agent yet, `agent_id` is null. In SQL nothing equals null, so no row changes.
  db.run('UPDATE agents SET name = ? WHERE id = ?', [CHIEF_NAME, stored.agent_id])
}
