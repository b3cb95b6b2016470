import { DatabaseSync } from 'node:sqlite'
import { startApp } from '../../app.ts'
import type { Figure } from '../figure.ts'

const ATTEMPTS_PER_RUN = 20

export default {
  name: 'What Teach asks for with 100 curricula and 2,000 attempts, against two curricula',
  limit: 1.5,
  rounds: 31,
  async prepare() {
    const many = await school(100)
    const few = await school(2)
    return {
      ours: many.ask,
      bare: few.ask,
      async end() {
        await many.end()
        await few.end()
      },
    }
  },
} satisfies Figure

/** An application with so many curricula, the first module of each examined. */
async function school(curricula: number) {
  const app = await startApp()
  const { page } = await app.window()
  const database = new DatabaseSync(app.home.inside('DuvevOV/workspace/duvevov.db'))
  const rows = `WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${curricula})`
  const time = "strftime('%Y-%m-%dT%H:%M:%fZ', 1700000000 + i, 'unixepoch')"
  database.exec(`
    INSERT INTO curricula (id, agent_id, domain, status, chosen_path, created_at)
      ${rows} SELECT 'c' || i, 'ada', 'Subject ' || i, 'ratified', 'path-a', ${time} FROM n;
    INSERT INTO curriculum_modules (id, curriculum_id, path_label, module_order, title, objectives_json,
        practice_tier, assessment_design, threshold, created_at)
      ${rows} SELECT 'm' || i || '-' || value, 'c' || i, 'path-a', value, 'Module', '[]', 1, '', '', ${time}
      FROM n, json_each('[1,2,3]');
    INSERT INTO curriculum_module_runs (id, curriculum_id, module_id, workflow_id, run_id, learner_agent_id,
        hr_agent_id, ingestion_json, status, created_at)
      ${rows} SELECT 'r' || i, 'c' || i, 'm' || i || '-1', '', '', 'ada', 'hr', '[]', 'scenarios-passed', ${time}
      FROM n;
    INSERT INTO curriculum_rubrics (id, module_id, version, criteria_json, created_at)
      ${rows} SELECT 'v' || i, 'm' || i || '-1', 1, '[]', ${time} FROM n;
    INSERT INTO curriculum_scenario_attempts (id, module_run_id, rubric_id, rubric_version, scenario_n, kind,
        author_agent_id, grader_agent_id, scenario_prompt, answer, scores_json, grader_reasoning, total, max, passed,
        created_at)
      WITH RECURSIVE n (i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n WHERE i < ${curricula * ATTEMPTS_PER_RUN})
      SELECT 'a' || i, 'r' || (i % ${curricula} + 1), 'v' || (i % ${curricula} + 1), 1, i, 'held-out', 'ada', 'hr',
        'A customer asks', printf('%.2000c', 'x'), '[]', 'So it is.', 20, 20, 1, ${time} FROM n`)
  database.close()
  return {
    ask: () =>
      page.evaluate(async () => {
        const { education } = window.tavik
        const begin = performance.now()
        const [[newest]] = await Promise.all([education.list(), education.listWork()])
        const id = newest?.id ?? ''
        const [{ states }] = await Promise.all([education.graduationPreconditions(id), education.get(id)])
        await education.attempts(states[0]?.runId ?? '')
        return performance.now() - begin
      }),
    async end() {
      await app.quit()
      app.home.remove()
    },
  }
}
