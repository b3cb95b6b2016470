import type { AgentTrustStats, TrustSuggestion } from '../../../contract/index.ts'
import { db } from '../../frame/storage/index.ts'
import { getAgentTrustStats, percentage, storeSuggestion } from './stats.ts'

const RECENT_TASKS = 10

/** Suggests to the user how far to trust an agent, and changes nothing itself. */
export function evaluateTrustSuggestion(agentId: string): void {
  const stats = getAgentTrustStats(agentId)
  const suggestion = demotion(stats, getRecentApprovalRate(agentId, RECENT_TASKS)) ?? promotion(stats)
  if (suggestion !== stats.trustSuggestion) storeSuggestion(agentId, suggestion)
}

/** How many of an agent's last tasks went well, as a whole percentage. Without any task it is 100. */
export function getRecentApprovalRate(agentId: string, count: number): number {
  const finished = db.all<{ status: string }>(
    `SELECT status FROM tasks WHERE agent_id = ? AND status IN ('done', 'error')
     ORDER BY created_at DESC, rowid DESC LIMIT ?`,
    [agentId, count],
  )
  const done = finished.filter(task => task.status === 'done')
  return finished.length === 0 ? 100 : percentage(done.length, finished.length)
}

function promotion({ trustMode, tasksCompleted, approvalRate }: AgentTrustStats): TrustSuggestion | null {
  if (trustMode === 'supervised' && tasksCompleted >= 10 && approvalRate >= 85) return 'promote_to_semi'
  if (trustMode === 'semi' && tasksCompleted >= 25 && approvalRate >= 92) return 'promote_to_autonomous'
  return null
}

function demotion({ trustMode }: AgentTrustStats, recentRate: number): TrustSuggestion | null {
  if (trustMode === 'autonomous' && recentRate < 75) return 'demote_to_semi'
  if (trustMode === 'semi' && recentRate < 65) return 'demote_to_supervised'
  return null
}
