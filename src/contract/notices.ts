import type { NotificationRequest } from './app.ts'
import type { WorkflowEvent } from './workflows.ts'

/** Preference: whether the user is notified of what workflows do, "1" or "0". */
export const NOTICES_PREF = 'workflowNotificationsEnabled'

export const CONNECTION_CLOSED = 'Workflows can’t watch a connection any more'

/** What the user is notified of when a run waits or has failed. */
export function noticeOf(event: WorkflowEvent): NotificationRequest | undefined {
  const { type, workflowId, runId } = event
  if (type === 'runFailed') {
    if (event.reason === 'cancelled') return undefined
    const body = event.error.slice(0, 80) || 'A workflow step encountered an error'
    return { title: 'Workflow run failed', body, workflowId, runId }
  }
  if (type !== 'pendingApproval' && type !== 'pendingDecision') return undefined
  const { agentName, workflowName, taskId } = event
  const who = agentName || 'Step'
  const title =
    type === 'pendingApproval'
      ? `Workflow paused — ${who} needs approval`
      : `Decision paused — ${who} chose "${event.agentBranch}"`
  return {
    title,
    body: workflowName ? `Workflow: ${workflowName}` : 'Tap to review',
    workflowId,
    runId,
    taskId,
  }
}
