import { DatabaseSync } from 'node:sqlite'
import { startApp } from '../app.ts'
import { emptyHome, type Home } from '../home.ts'

/** The size of a workspace after years of work, and in its first week. */
export const YEARS = { tasks: 100_000, events: 1_000_000 }
export const DAYS = { tasks: 1000, events: 1000 }

/** Creates a home folder with this number of tasks and events in its workspace. */
export async function usedHome({ tasks, events }: typeof YEARS): Promise<Home> {
  const home = emptyHome()
  const app = await startApp({ home })
  const { page } = await app.window()
  await page.waitForFunction(async () => (await window.tavik.boot.getState()).done)
  await app.quit()

  const database = new DatabaseSync(home.inside('DuvevOV/workspace/duvevov.db'))
  const time = "strftime('%Y-%m-%dT%H:%M:%fZ', 1700000000 + i, 'unixepoch')"
  const rows = 'WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)'
  database
    .prepare(
      `INSERT INTO tasks (id, workspace_id, text, status, agent_id, agent_name, result, created_at)
       ${rows} SELECT 'task-' || i, 'ws-default', 'Task', 'done', 'agent-' || (i % 10), 'Ada',
         printf('%.500c', 'x'), ${time} FROM n`,
    )
    .run(tasks)
  database
    .prepare(
      `INSERT INTO app_events (id, workspace_id, type, timestamp)
       ${rows} SELECT 'event-' || i, 'ws-default', 'TaskQueued', ${time} FROM n`,
    )
    .run(events)
  database.close()
  return home
}

/** Creates a home folder in which the workflow "w" has run this often, with two steps each time. */
export async function homeWithRuns(runs: number): Promise<Home> {
  const home = await usedHome(DAYS)
  const database = new DatabaseSync(home.inside('DuvevOV/workspace/duvevov.db'))
  const time = "strftime('%Y-%m-%dT%H:%M:%fZ', 1700000000 + i, 'unixepoch')"
  const rows = 'WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)'
  database.exec("INSERT INTO workflows (id, name, created_at) VALUES ('w', 'Report', '2023-11-14')")
  database
    .prepare(
      `INSERT INTO workflow_runs (id, workflow_id, started_at, completed_at, status)
       ${rows} SELECT 'run-' || i, 'w', ${time}, ${time}, 'completed' FROM n`,
    )
    .run(runs)
  database
    .prepare(
      `INSERT INTO tasks (id, workspace_id, text, status, agent_id, agent_name, result, created_at,
         workflow_run_id, workflow_step_order)
       ${rows} SELECT 'step-' || i, 'ws-default', 'Step', 'done', 'agent-1', 'Ada', printf('%.500c', 'x'), ${time},
         'run-' || ((i + 1) / 2), 2 - i % 2 FROM n`,
    )
    .run(runs * 2)
  database.close()
  return home
}
