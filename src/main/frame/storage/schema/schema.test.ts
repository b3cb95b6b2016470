/*
 * Runs the migrations against real databases in an empty home and checks what they leave behind.
 * Most tests follow one pattern: open storage, bring the database into some earlier state, run the
 * migrations and compare. Where a repair of existing rows is tested, the first run makes the
 * tables, the test inserts rows as an older version would have left them, and a later run has to
 * mend them.
 */
import { readFileSync } from 'node:fs'
import { expect, test } from 'vitest'
import type { Database } from '../index.ts'
import { enterEmptyHome, startStorage } from '../testingHome.ts'

/**
 * In alphabetical order, because rows() sorts the tables by name and the comparison is of arrays.
 */
const ONE_CHIEF_AND_STAFF = ['active_context', 'chief_config', 'hr_config', 'memory_manager_config']

/**
 * Each call moves to a new empty home before storage starts, so tests share no rows. The db and
 * runMigrations it returns belong together: tests that hold two databases must not mix the pairs.
 */
async function openEmpty() {
  enterEmptyHome()
  const { db, runMigrations } = await startStorage()
  return { db, runMigrations }
}

/**
 * Sorting by column name makes the order of columns irrelevant, since an added column lands at the
 * end of an upgraded table but may stand elsewhere in a new one. Tables with "old" in their name,
 * such as agents_old_1, are left out because a new database has no counterpart for them.
 */
function columns(db: Database) {
  return db.all(`
    SELECT t.name AS "table", c.name, c.type, c."notnull", c.dflt_value
    FROM sqlite_master AS t, pragma_table_info(t.name) AS c
    WHERE t.type = 'table' AND t.name NOT LIKE '%old%' ORDER BY t.name, c.name`)
}

/**
 * Tables without rows drop out, so the keys of the result tell which tables the migrations have
 * filled.
 */
function rows(db: Database): Record<string, unknown[]> {
  const tables = db.all<{ name: string }>("SELECT name FROM sqlite_master WHERE type = 'table' ORDER BY name")
  const filled = tables.map(({ name }) => [name, db.all(`SELECT * FROM ${name}`)] as const)
  return Object.fromEntries(filled.filter(([, found]) => found.length > 0))
}

test('a new database holds the four fixed rows, and a second run writes nothing', async () => {
  const { db, runMigrations } = await openEmpty()
  runMigrations()
  // total_changes() counts the rows that this connection has inserted, updated or deleted. It
  // therefore also exposes an UPDATE that writes the value already there, which a comparison of
  // rows would miss.
  const first = { columns: columns(db), rows: rows(db), writes: db.get('SELECT total_changes()') }
  expect(Object.keys(first.rows)).toEqual(ONE_CHIEF_AND_STAFF)
  // Four tables with at least one row each and four rows in total mean exactly one row per table.
  expect(Object.values(first.rows).flat()).toHaveLength(4)
  expect(first.rows.chief_config).toMatchObject([{ agent_name: 'Kaelo' }])
  expect(db.all('SELECT * FROM app_prefs')).toEqual([])

  runMigrations()
  expect({ columns: columns(db), rows: rows(db), writes: db.get('SELECT total_changes()') }).toEqual(first)
})

/**
 * Covers three repairs at once: an agents table too small to be extended, one user with
 * touchid_enabled and one without, and providers without a rank. Two providers share a created_at,
 * so the order within a tie is tested as well.
 */
const EARLIER_VERSION = `
  CREATE TABLE agents (id TEXT PRIMARY KEY, prompt TEXT);
  INSERT INTO agents VALUES ('ada', 'Be brief');
  CREATE TABLE agent_old_notes (agent_id TEXT REFERENCES agents (id) ON DELETE CASCADE, note TEXT);
  INSERT INTO agent_old_notes VALUES ('ada', 'kept');
  CREATE TABLE users (id TEXT PRIMARY KEY, username TEXT NOT NULL UNIQUE, display_name TEXT NOT NULL,
    password_hash TEXT NOT NULL, salt TEXT NOT NULL, created_at TEXT NOT NULL, last_login_at TEXT,
    touchid_enabled INTEGER NOT NULL DEFAULT 0);
  INSERT INTO users VALUES ('u1', 'a', '', '', '', '', '', 1), ('u2', 'b', '', '', '', '', '', 0);
  CREATE TABLE provider_configs (id TEXT PRIMARY KEY, vendor TEXT NOT NULL, name TEXT NOT NULL,
    type TEXT NOT NULL DEFAULT 'cloud', base_url TEXT, default_model TEXT NOT NULL DEFAULT '',
    enabled INTEGER NOT NULL DEFAULT 1, created_at TEXT NOT NULL, updated_at TEXT NOT NULL);
  INSERT INTO provider_configs (id, vendor, name, created_at, updated_at)
    VALUES ('new', '', '', '2026-02', ''), ('old', '', '', '2026-01', ''), ('newer', '', '', '2026-02', '');
`

test('a database of an earlier version gets the columns of a new one and keeps what it holds', async () => {
  const fresh = await openEmpty()
  fresh.runMigrations()
  const { db, runMigrations } = await openEmpty()
  db.exec(EARLIER_VERSION)
  runMigrations()

  expect(columns(db)).toEqual(columns(fresh.db))
  // The unfit table is set aside under a new name with its rows, and a new agents table takes its
  // place.
  expect(db.all('SELECT * FROM agents_old_1')).toEqual([{ id: 'ada', prompt: 'Be brief' }])
  expect(db.all('SELECT * FROM agent_old_notes')).toHaveLength(1)
  // Renaming a table in SQLite can rewrite the foreign keys that point at it. The notes must still
  // refer to agents and not to agents_old_1, and enforcement must be on again after the upgrade.
  expect(db.get('SELECT "table" FROM pragma_foreign_key_list(\'agent_old_notes\')')).toEqual({
    table: 'agents',
  })
  expect(db.get('PRAGMA foreign_keys')).toEqual({ foreign_keys: 1 })

  const ranks = 'SELECT id, rank FROM provider_configs ORDER BY rank'
  const biometric = 'SELECT biometric_unlock_enabled AS on_ FROM users ORDER BY id'
  expect(db.all(ranks)).toEqual([
    { id: 'old', rank: 0 },
    { id: 'new', rank: 10 },
    { id: 'newer', rank: 20 },
  ])
  expect(db.all(biometric)).toEqual([{ on_: 1 }, { on_: 0 }])

  // Puts both columns at values that the first fill would not have chosen. User u1 still has
  // touchid_enabled = 1, so a fill that ran on every start would switch the unlock back on against
  // the user's choice.
  db.exec('UPDATE users SET biometric_unlock_enabled = 0; UPDATE provider_configs SET rank = 0')
  runMigrations()
  expect(db.all<{ rank: number }>(ranks).map(provider => provider.rank)).toEqual([0, 0, 0])
  expect(db.all(biometric)).toEqual([{ on_: 0 }, { on_: 0 }])
})

test('a workspace that users have gets every column of a new one', async () => {
  const fresh = await openEmpty()
  fresh.runMigrations()
  const { db, runMigrations } = await openEmpty()
  // Resolved against the test's own location, so the working directory of the test run doesn't
  // matter.
  db.exec(readFileSync(new URL('version-0.9.7.sql', import.meta.url), 'utf8'))
  runMigrations()
  const advice = 'A column that is added only where the table is made is missing here: use addColumns'
  // Equality works both ways: a column that only the upgraded database has fails the test too. The
  // second argument is the message shown on failure.
  expect(columns(db), advice).toEqual(columns(fresh.db))
})

test('a step that fails takes the whole upgrade back', async () => {
  const { db, runMigrations } = await openEmpty()
  // This chief_sessions lacks updated_at, which makes a step fail after earlier ones have already
  // created their tables.
  db.exec(
    'CREATE TABLE meetings (id TEXT); CREATE VIEW armed_joins AS SELECT 1; CREATE TABLE chief_sessions (id)',
  )
  expect(runMigrations).toThrow(/updated_at/)
  // Only the two tables made by the test remain, so tables from the steps that had succeeded, such
  // as workspaces, are gone again. The view isn't listed because columns() reads tables alone.
  expect(Object.keys(Object.groupBy(columns(db) as { table: string }[], column => column.table))).toEqual([
    'chief_sessions',
    'meetings',
  ])
})

// The 47 letters are trimmed of their spaces and cut to 28 plus an ellipsis, while exactly 30 are
// kept whole. An instruction that is blank after trimming falls back on the kind of step and its
// step_order, which is 3 here.
test.each([
  [`  ${'x'.repeat(47)}  `, 'action', `${'x'.repeat(28)}…`],
  ['y'.repeat(30), 'action', 'y'.repeat(30)],
  [' ', 'decision', 'Decision 3'],
  ['', 'action', 'Action 3'],
])('the step "%s" without a name gets one', async (instruction, kind, name) => {
  const { db, runMigrations } = await openEmpty()
  runMigrations()
  db.exec("INSERT INTO workflows (id, name, created_at) VALUES ('w', '', '')")
  // The name is left out and so takes its default, the empty string, which is what the next run
  // looks for.
  db.run(
    `INSERT INTO workflow_steps (id, workflow_id, step_order, agent_id, instruction_template, node_type)
     VALUES ('s', 'w', 3, '', ?, ?)`,
    [instruction, kind],
  )
  runMigrations()
  expect(db.get('SELECT name FROM workflow_steps')).toEqual({ name })
})

test('a question of an earlier version, which was one text, is still shown whole', async () => {
  const { db, runMigrations } = await openEmpty()
  runMigrations()
  db.exec("INSERT INTO workspaces VALUES ('ws', '', '', '', '')")
  // Stores asks as a JSON string, where the current form is an object. The first line must become
  // the title, and the rest one remark that keeps its line break.
  db.run(
    `INSERT INTO tasks (id, workspace_id, text, status, agent_id, agent_name, created_at, meta)
     VALUES ('t', 'ws', '', 'paused_approval', '', '', '', json_object('asks', ?))`,
    ['Mira asks\nto: Ann\nbody: Hi'],
  )
  runMigrations()
  const { asks = '' } = db.get<{ asks: string }>("SELECT meta -> '$.asks' AS asks FROM tasks") ?? {}
  expect(JSON.parse(asks)).toEqual({
    title: 'Mira asks',
    about: [],
    fields: [],
    remarks: ['to: Ann\nbody: Hi'],
  })
})

test('every start gives verified accounts their endpoint, messages their session and the chief its name', async () => {
  const { db, runMigrations } = await openEmpty()
  runMigrations()
  // Each credential stands for one case: its own address, a platform whose address is known,
  // verified but without any address, and not verified. Only the first two may get an endpoint.
  // The messages are out of order on purpose: the session must take the earliest and latest dates,
  // not those of the first and last row inserted.
  db.exec(`
    INSERT INTO workspaces VALUES ('ws', '', '', '', '');
    INSERT INTO platform_credentials
      (id, workspace_id, platform_id, platform_name, auth_type, alias, created_at, mcp_server_url, mcp_verified)
      VALUES ('own', 'ws', 'jira', '', '', '', '', 'https://own.example/mcp', 1),
        ('hosted', 'ws', 'notion', '', '', '', '', NULL, 1),
        ('none', 'ws', 'jira', '', '', '', '', NULL, 1),
        ('unverified', 'ws', 'github', '', '', '', '', NULL, 0);
    INSERT INTO chief_conversations (id, session_id, role, content, created_at)
      VALUES ('1', 's', 'user', '', '2026-01'), ('2', 's', 'user', '', '2026-03'), ('3', 's', 'user', '', '2026-02');
    INSERT INTO agents (id, workspace_id, name) VALUES ('chief', 'ws', 'Max'), ('ada', 'ws', 'Ada');
    UPDATE chief_config SET agent_name = 'Max', agent_id = 'chief';
  `)
  // The second run must add no duplicates, and must leave chief_renamed_from at 'Max' although the
  // chief is called Kaelo by then.
  runMigrations()
  runMigrations()
  expect(db.all('SELECT credential_id, product_id, mcp_server_url FROM platform_mcp_endpoints')).toEqual([
    { credential_id: 'own', product_id: 'jira', mcp_server_url: 'https://own.example/mcp' },
    { credential_id: 'hosted', product_id: 'notion', mcp_server_url: expect.stringMatching(/^https:/) },
  ])
  expect(db.all('SELECT * FROM chief_sessions')).toEqual([
    { id: 's', title: null, created_at: '2026-01', updated_at: '2026-03', archived: 0, project_id: null },
  ])
  expect(db.all('SELECT name FROM agents ORDER BY id')).toEqual([{ name: 'Ada' }, { name: 'Kaelo' }])
  expect(db.all('SELECT * FROM app_prefs')).toEqual([{ key: 'chief_renamed_from', value: 'Max' }])
})
