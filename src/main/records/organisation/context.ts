import type { ActiveContext } from '../../../contract/index.ts'
import { db } from '../../frame/storage/index.ts'

export function getActiveContext(): ActiveContext {
  const sql = "SELECT project_id AS projectId FROM active_context WHERE id = 'singleton'"
  return db.get<ActiveContext>(sql) ?? { projectId: null }
}

export function setActiveContext(projectId: string | null): void {
  db.run("UPDATE active_context SET project_id = ?, updated_at = CURRENT_TIMESTAMP WHERE id = 'singleton'", [
    projectId,
  ])
}
