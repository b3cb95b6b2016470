/*
 * Starts the two recurring jobs, a health check and a weekly report, which both rest while the HR
 * agent is paused.
 */
import { repeat } from '../../frame/recurring/index.ts'
import { runHrHealthCheck } from './health.ts'
import { runHrWeeklyReport, WEEK_MS } from './report.ts'
import { isPaused } from './rest.ts'

/**
 * Four hours; the log line at the end states it by hand.
 */
const HEALTH_CHECK_MS = 4 * 60 * 60_000

export function startHrAgent(): void {
  repeat({
    name: 'hr_health_check',
    periodMs: HEALTH_CHECK_MS,
    rests: isPaused,
    run: runHrHealthCheck,
    failed: '[HrAgent] Health check error:',
  })
  repeat({
    name: 'hr_weekly_report',
    periodMs: WEEK_MS,
    rests: isPaused,
    run: () => runHrWeeklyReport(),
    failed: '[HrAgent] Report error:',
  })
  console.log('[HrAgent] Started — health checks every 4h, weekly report every 7d')
}
