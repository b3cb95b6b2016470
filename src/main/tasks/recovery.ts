import { DEFAULT_WS_ID, db } from '../storage/index.ts'

/** The start-up step for what the last run of the application left unfinished. */
export function recoverInterruptedTasks(): void {
  const count = resetStuckTasks(DEFAULT_WS_ID)
  if (count > 0) console.log(`[App] Reset ${count} interrupted task(s) to error state`)
}

/**
 * Running tasks and drafts half written become errors, their agents idle, and workflow runs that waited for the user end with their tasks;
 * runs that were going on are the workflow engine's to restore. Answers the number of the first.
 */
export function resetStuckTasks(workspaceId: string): number {
  const now = new Date().toISOString()
  return db.transaction(() => {
    const interrupted = db.run(
      `UPDATE tasks SET status = 'error', error = 'Task interrupted — app was closed during execution.', completed_at = ?
       WHERE workspace_id = ? AND (status = 'running' OR (status = 'draft' AND result = ''))`,
      [now, workspaceId],
    )
    db.run("UPDATE agents SET status = 'idle' WHERE workspace_id = ? AND status = 'running'", [workspaceId])
    db.run(
      `UPDATE tasks SET status = 'cancelled', error = 'Workflow run did not survive app restart.', completed_at = ?
       WHERE status IN ('paused_approval', 'paused_decision', 'waiting_join')
         AND workflow_run_id IN (SELECT id FROM workflow_runs WHERE status IN ('paused_approval', 'paused_decision'))`,
      [now],
    )
    db.run(
      `UPDATE workflow_runs SET status = 'failed', completed_at = ?
       WHERE status IN ('paused_approval', 'paused_decision')`,
      [now],
    )
    return interrupted
  })
}
