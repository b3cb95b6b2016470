import { DEFAULT_WS_ID, db } from '../../frame/storage/index.ts'

/** The start-up step for what the last run of the application left unfinished. */
export function recoverInterruptedTasks(): void {
  const count = resetStuckTasks(DEFAULT_WS_ID)
  if (count > 0) console.log(`[App] Reset ${count} interrupted task(s) to error state`)
}

/**
 * Turns tasks into errors that were running, waiting to begin or being drafted, and makes their agents idle. Answers
 * the number of tasks. Steps of workflows are left to their run, which knows how to go on.
 */
export function resetStuckTasks(workspaceId: string): number {
  const now = new Date().toISOString()
  return db.transaction(() => {
    const interrupted = db.run(
      `UPDATE tasks SET status = 'error', error = 'Task interrupted — app was closed during execution.', completed_at = ?
       WHERE workspace_id = ? AND (
         status = 'running' OR (status = 'draft' AND result = '') OR (status = 'pending' AND workflow_run_id IS NULL)
       )`,
      [now, workspaceId],
    )
    db.run("UPDATE agents SET status = 'idle' WHERE workspace_id = ? AND status = 'running'", [workspaceId])
    return interrupted
  })
}
