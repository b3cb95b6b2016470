import { writeFileSync } from 'node:fs'
import { DatabaseSync } from 'node:sqlite'
import { startApp } from '../app.ts'
import { emptyHome, type Home } from '../home.ts'

/** What a workspace holds after three years of work, and in its first week. */
export const YEARS = { tasks: 45_000, events: 135_000, notes: 8000 }
export const DAYS = { tasks: 1000, events: 1000, notes: 100 }

/** When the task or event of this number was: one every half hour. */
const timeOf = (i: string) => `strftime('%Y-%m-%dT%H:%M:%fZ', 1700000000 + ${i} * 1800, 'unixepoch')`

/** Creates a home folder whose workspace holds this much: tasks with their results, events that name them, and notes. */
export async function usedHome({ tasks, events, notes }: typeof YEARS): Promise<Home> {
  const home = emptyHome()
  const app = await startApp({ home })
  const { page } = await app.window()
  await page.waitForFunction(async () => (await window.tavik.boot.getState()).done)
  await app.quit()

  const database = new DatabaseSync(home.inside('DuvevOV/workspace/duvevov.db'))
  const rows = 'WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ?)'
  const results = home.inside('DuvevOV/workspace/artifacts')
  database
    .prepare(
      `INSERT INTO tasks (id, workspace_id, text, status, agent_id, agent_name, result, artifact_path, created_at)
       ${rows} SELECT 'task-' || i, 'ws-default', 'Write offer ' || i || ' for our lamps', 'done',
         'agent-' || (i % 10), 'Ada', printf('%.5000c', 'x'),
         ? || '/' || replace(substr(${timeOf('i')}, 1, 19), ':', '-') || '_ada_' || i || '.md', ${timeOf('i')} FROM n`,
    )
    .run(tasks, results)
  database
    .prepare(
      `INSERT INTO app_events (id, workspace_id, type, payload, timestamp)
       ${rows} SELECT 'event-' || i, 'ws-default', 'TaskQueued',
         json_object('taskId', 'task-' || CAST(1 + i * ? / ? AS INTEGER), 'agentName', 'Ada'), ${timeOf('i * ? / ?')} FROM n`,
    )
    .run(events, tasks, events, tasks, events)
  for (const { path } of database.prepare('SELECT artifact_path AS path FROM tasks').all()) {
    writeFileSync(String(path), `---\nagent: Ada\n---\n\n## Task\n\nWrite an offer\n\n${'x'.repeat(500)}`)
  }
  database.close()
  for (let i = 1; i <= notes; i++) home.write(`DuvevOV/memory/vault/note-${i}.md`, note(i))
  return home
}

/** A text of about 1,500 characters with its own words, like the note of a task. */
export function note(i: number): string {
  const words = Array.from({ length: 200 }, (_, at) => `word${(i * 31 + at * at * 7) % 40_000}`).join(' ')
  return `---\ntaskId: task-${i}\nagent: Ada\n---\n\n## Task\n\nTask ${i}\n\n## Summary\n\n${words} report ${i % 7 ? '' : 'loan'}`
}

/** Creates a home folder in which the workflow "w" has run this often, with two steps each time. */
export async function homeWithRuns(runs: number): Promise<Home> {
  const home = await usedHome(DAYS)
  const database = new DatabaseSync(home.inside('DuvevOV/workspace/duvevov.db'))
  const time = timeOf('i')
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
