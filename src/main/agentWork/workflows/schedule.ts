import type { Workflow } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { findLackOrCircle } from './runs/lacks.ts'
import { triggerWorkflow } from './runs/run.ts'
import { lastScheduledStart } from './store/runs.ts'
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

/** Sets a workflow's schedule, and answers when it runs next. Without a schedule, only its user can start it. */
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

/** Switches a draft on. Its time was computed when it was made, and may be past: that is no run that was missed. */
export function promote(workflowId: string): Workflow | null {
  const { status, triggerType, scheduleCron } = getWorkflow(workflowId) ?? {}
  const next = status === 'draft' && triggerType === 'scheduled' && computeNextRunAt(scheduleCron ?? '')
  return updateWorkflow(workflowId, { status: 'active', ...(next && { nextRunAt: next.toISOString() }) })
}

/** Has all schedules go on from now. What a restored workspace takes for missed may have run since its backup. */
export function skipMissedRuns(): void {
  for (const { id, next } of scheduled()) updateWorkflow(id, { nextRunAt: next.toISOString() })
}

export function startScheduler(): void {
  renewTimes()
  setInterval(startDueWorkflows, TICK_MS)
  console.log('[Scheduler] Started — checking every 60s')
}

let lastTick: number | undefined

/** Starts each workflow whose time has come. Its next time is stored with the run: none is left out or made twice. */
export function startDueWorkflows(): void {
  followZone()
  bringBack()
  // A computer that has just woken up is mostly not online yet.
  const hasSlept = lastTick !== undefined && Date.now() - lastTick > 2 * TICK_MS
  lastTick = Date.now()
  if (hasSlept) return
  for (const { id, scheduleCron, nextRunAt: due } of listDueWorkflows(new Date().toISOString())) {
    try {
      const last = lastScheduledStart(id)
      // What was due before the last run was computed while the clock was behind. The time that follows that run holds.
      const wasBehind = last && last <= new Date() && new Date(due ?? '') <= last
      const right = wasBehind && computeNextRunAt(scheduleCron ?? '', last)
      if (right && right > new Date()) {
        updateWorkflow(id, { nextRunAt: right.toISOString() })
        continue
      }
      // The workflow can't start now, so it stays due until it can.
      if (findLackOrCircle(id)) continue
      const nextRunAt = computeNextRunAt(scheduleCron ?? '')?.toISOString() ?? null
      const { ok } = triggerWorkflow(id, 'scheduled', null, () => updateWorkflow(id, { nextRunAt }))
      if (ok) console.log(`[Scheduler] Fired workflow ${id} → next: ${nextRunAt ?? 'none'}`)
    } catch (error) {
      console.error(`[Scheduler] Failed to trigger workflow ${id}:`, error)
    }
  }
}

/** The workflows that run by themselves, with the time that is stored and the one that their schedule names now. */
const scheduled = () =>
  listWorkflows().flatMap(({ id, status, triggerType, scheduleCron, nextRunAt }) => {
    if (status !== 'active' || triggerType !== 'scheduled' || !scheduleCron || !nextRunAt) return []
    const next = computeNextRunAt(scheduleCron)
    return next ? { id, scheduleCron, stored: new Date(nextRunAt), next } : []
  })

const zoneNow = () => Intl.DateTimeFormat().resolvedOptions().timeZone
let zone = zoneNow()

/** Node asks the system for its time zone only once, unless this is deleted. */
function followZone(): void {
  if (process.env.TZ === undefined) delete process.env.TZ
  if (zone === zoneNow()) return
  zone = zoneNow()
  renewTimes()
}

/** Computes the next times again, since the computer may be in another time zone now. Missed runs stay due. */
function renewTimes(): void {
  const now = new Date()
  for (const { id, scheduleCron, stored, next } of scheduled()) {
    if (stored.getTime() === next.getTime()) continue
    const afterNext = computeNextRunAt(scheduleCron, next)
    // The run that was to come, by the clock here. Further east its hour can be past: then it is due.
    const half = ((afterNext?.getTime() ?? 0) - next.getTime()) / 2
    const same = computeNextRunAt(scheduleCron, new Date(stored.getTime() - half))
    // Further west, the hour of a run that was missed on the way can be still to come.
    if (stored <= now && !(same && same > now)) continue
    // Further west, the hour of a run that was just made comes once more. Beyond the date line, that can be the next day.
    const hasRun = () => Math.abs(next.getTime() - (lastScheduledStart(id)?.getTime() ?? 0)) < half
    const due = same && same <= next ? same : hasRun() ? afterNext : next
    updateWorkflow(id, { nextRunAt: due?.toISOString() })
  }
}

/**
 * Corrects next times that lie too far ahead, since the clock was wrong when they were stored. The time after the next
 * one can be right, if the workflow has just run.
 */
function bringBack(): void {
  for (const { id, scheduleCron, stored, next } of scheduled()) {
    const afterNext = computeNextRunAt(scheduleCron, next)
    if (afterNext && stored > afterNext) updateWorkflow(id, { nextRunAt: next.toISOString() })
  }
}
