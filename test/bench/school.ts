/*
 * Fills a running application's database with curricula, modules, runs and answers, and hands out
 * its window. The rows are generated inside SQLite from a counter, and ids are derived from that
 * counter, so rows of different tables find each other by arithmetic. Tables that others refer to
 * are filled first.
 */
import { DatabaseSync } from 'node:sqlite'
import { startApp } from '../app.ts'
import { hire } from '../hire.ts'

const MODULES = 5

/**
 * Starts an application with a number of curricula, each with an examination for every module. They wait for the user's
 * decision about the first module.
 */
export async function school(curricula: number, answers = 4) {
  const app = await startApp()
  // The view opens by itself what an agent who is still there has learnt last.
  await hire(await app.window(), { Ada: 'autonomous' })
  const main = await app.window()
  const agents = await main.page.evaluate(() => window.tavik.agents.list('ws-default'))
  const agentId = agents[0]?.id
  // The application is still running and may hold a lock, so a write waits up to 20 seconds for
  // it.
  const database = new DatabaseSync(app.home.inside('DuvevOV/workspace/duvevov.db'), { timeout: 20_000 })
  // Counts from 0 to one less than the bound number.
  const rows = 'WITH RECURSIVE n (i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i + 1 < ?)'
  const time = '2026-01-01T00:00:00.000Z'
  const insert = (into: string, select: string, count: number) =>
    database.prepare(`INSERT INTO ${into} ${rows} SELECT ${select} FROM n`).run(count)
  insert(
    'curricula (id, agent_id, domain, status, chosen_path, created_at, ratified_at)',
    `'c' || i, '${agentId}', 'Lamps', 'ratified', 'path-a', '${time}', '${time}'`,
    curricula,
  )
  // Integer division groups the modules: number 7 belongs to curriculum c1 and is third in order,
  // as 7 % 5 + 1 is 3.
  insert(
    `curriculum_modules (id, curriculum_id, path_label, module_order, title, objectives_json, practice_tier,
       assessment_design, threshold, created_at)`,
    `'m' || i, 'c' || (i / ${MODULES}), 'path-a', i % ${MODULES} + 1, 'Basics', '[]', 1, '', '', '${time}'`,
    curricula * MODULES,
  )
  insert(
    `curriculum_module_runs (id, curriculum_id, module_id, workflow_id, run_id, learner_agent_id, hr_agent_id,
       ingestion_json, status, created_at)`,
    `'r' || i, 'c' || (i / ${MODULES}), 'm' || i, 'w', 'w', '${agentId}', 'h', '[]', 'scenarios-failed (criterion: light)', '${time}'`,
    curricula * MODULES,
  )
  database.exec(`INSERT INTO curriculum_rubrics VALUES ('rubric', 'm0', 1, '[]', '${time}')`)
  // With four answers for each run, answer 9 belongs to r2 as its second. 100 curricula thus get
  // 100 × 5 × 4 = 2,000 answers of 1,000 characters.
  insert(
    'curriculum_scenario_attempts',
    `'s' || i, 'r' || (i / ${answers}), 'rubric', 1, i % ${answers} + 1, 'held-out', '${agentId}', 'h', 'Which lamp?',
       printf('%.1000c', 'x'), '[]', 'Wrong.', 2, 20, 0, '${time}'`,
    curricula * MODULES * answers,
  )
  // The approval names run r0, so that run's status has to be the failed one with no attempts
  // left.
  database.exec(
    `UPDATE curriculum_module_runs SET status = 'failed (criterion: light, attempts exhausted: 2)' WHERE id = 'r0';
     INSERT INTO pending_approvals (id, kind, entity_table, entity_id, summary, created_at)
     VALUES ('a', 'curriculum-failure-choice', 'curriculum_module_runs', 'r0', 'Lamps', '${time}')`,
  )
  database.close()
  return {
    main,
    async end() {
      await app.quit()
      app.home.remove()
    },
  }
}
