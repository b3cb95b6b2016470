/*
 * Checks that opening the approvals view hardly slows down as decided entries pile up. Two
 * applications run side by side with homes of their own, one with 1,000 decided entries and one
 * with ten, and both show a single entry that still waits. The rows are inserted while the
 * application runs, hence the timeout on the connection.
 */
import { DatabaseSync } from 'node:sqlite'
import { startApp } from '../../app.ts'
import type { Figure } from '../figure.ts'
import { openView } from '../openView.ts'

export default {
  name: 'Opening Approvals with 1,000 settled entries, against ten',
  limit: 1.5,
  rounds: 21,
  async prepare() {
    const many = await approvals(1000)
    const few = await approvals(10)
    return {
      ours: many.open,
      bare: few.open,
      async end() {
        await many.end()
        await few.end()
      },
    }
  },
} satisfies Figure

/** Starts an application with one approval that waits, and a number of older ones that were decided. */
async function approvals(settled: number) {
  const app = await startApp()
  const main = await app.window()
  const database = new DatabaseSync(app.home.inside('DuvevOV/workspace/duvevov.db'), { timeout: 5000 })
  // Counts from 0 up to and including the limit, so 1,000 gives 1,001 rows. Number 0 is the entry
  // that waits: its `dismissed_at` stays NULL.
  const rows = 'WITH RECURSIVE n (i) AS (SELECT 0 UNION ALL SELECT i + 1 FROM n WHERE i < ?)'
  const time = "strftime('%Y-%m-%dT%H:%M:%fZ', 1700000000 + i, 'unixepoch')"
  const candidate = { id: 'a/b/c', name: 'c', source: 'a/b', installs: 1, fileCount: 1, audits: [] }
  const candidates = JSON.stringify(
    [1, 2, 3].map(n => ({ ...candidate, id: `a/b/${n}`, catalogHashComparison: '' })),
  )
  // The limit inside `rows` is the first placeholder in the text, so it is bound before the
  // candidates.
  database
    .prepare(
      `INSERT INTO skill_acquisition_sets (id, query, candidates_json, triage_json, dismissed_at, created_at)
       ${rows} SELECT 'set-' || i, 'forms', ?, '{"route":"track-a"}', iif(i = 0, NULL, ${time}), ${time} FROM n`,
    )
    .run(settled, candidates)
  // Decided entries get a row here too. What sets them apart is the date in the set they point to.
  database
    .prepare(
      `INSERT INTO pending_approvals (id, kind, entity_table, entity_id, summary, created_at)
       ${rows} SELECT 'entry-' || i, 'skill-acquisition', 'skill_acquisition_sets', 'set-' || i, 'Forms', ${time} FROM n`,
    )
    .run(settled)
  database.close()
  return {
    open: () => openView(main, 'approvals', '[aria-label="Skill acquisition: forms"]'),
    async end() {
      await app.quit()
      app.home.remove()
    },
  }
}
