import { ExplainedError } from '../errors/index.ts'
import { whatLacks } from './runs/lacks.ts'
import { triggerWorkflow } from './runs/run.ts'
import { getWorkflow, listDueWorkflows, listWorkflows, updateWorkflow } from './store/workflows.ts'

const TICK_MS = 60_000

const SCHEDULE = /^\s*(?:daily|weekly\s+([0-6]))\s+(\d+):(\d+)(?:[:\s]|$)/

/**
 * The first time after `from` that a schedule names: "daily HH:MM" or "weekly D HH:MM", as the clock here shows it. A
 * time that the clock skips comes as much later.
 */
export function computeNextRunAt(schedule: string, from = new Date()): Date | null {
  const [match, day, hour, minute] = SCHEDULE.exec(schedule) ?? []
  if (!match || Number(hour) > 23 || Number(minute) > 59) return null
  const inDays = (days: number) =>
    new Date(from.getFullYear(), from.getMonth(), from.getDate() + days, Number(hour), Number(minute))
  const ahead = day === undefined ? 0 : (Number(day) - from.getDay() + 7) % 7
  const next = inDays(ahead)
  return next > from ? next : inDays(ahead + (day === undefined ? 1 : 7))
}

/** Answers when the workflow runs next. Without a schedule it runs when its user says so. */
export function setWorkflowSchedule(workflowId: string, schedule?: string | null): string | null {
  if (!getWorkflow(workflowId)) throw new ExplainedError(`Workflow ${workflowId} not found`)
  if (!schedule) {
    updateWorkflow(workflowId, { triggerType: 'manual', scheduleCron: null, nextRunAt: null })
    return null
  }
  const nextRunAt = computeNextRunAt(schedule)?.toISOString()
  if (!nextRunAt) {
    throw new ExplainedError(
      `Unrecognised schedule format: "${schedule}". Use "daily HH:MM" or "weekly D HH:MM".`,
    )
  }
  updateWorkflow(workflowId, { triggerType: 'scheduled', scheduleCron: schedule, nextRunAt })
  return nextRunAt
}

export function startScheduler(): void {
  setInterval(tick, TICK_MS)
  console.log('[Scheduler] Started — checking every 60s')
}

/** Starts each workflow whose time has come. Its next time is stored first, so that none runs twice for the same one. */
export function tick(): void {
  bringBack()
  for (const { id, scheduleCron } of listDueWorkflows(new Date().toISOString())) {
    // It stays due until it can start.
    if (whatLacks(id)) continue
    try {
      const nextRunAt = computeNextRunAt(scheduleCron ?? '')?.toISOString() ?? null
      updateWorkflow(id, { nextRunAt })
      const { ok } = triggerWorkflow(id, 'scheduled')
      if (ok) console.log(`[Scheduler] Fired workflow ${id} → next: ${nextRunAt ?? 'none'}`)
    } catch (error) {
      console.error(`[Scheduler] Failed to trigger workflow ${id}:`, error)
    }
  }
}

/** After a wrong clock was set right, a next time can lie years ahead. The one after the next may be right: it has just run. */
function bringBack(): void {
  for (const { id, status, triggerType, scheduleCron, nextRunAt } of listWorkflows()) {
    if (status !== 'active' || triggerType !== 'scheduled' || !scheduleCron || !nextRunAt) continue
    const next = computeNextRunAt(scheduleCron)
    const afterNext = next && computeNextRunAt(scheduleCron, next)
    if (afterNext && new Date(nextRunAt) > afterNext) updateWorkflow(id, { nextRunAt: next.toISOString() })
  }
}
