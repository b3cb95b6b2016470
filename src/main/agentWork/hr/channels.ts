/*
 * Answers the windows' messages about the HR agent: its settings, checks and reports on demand,
 * its findings, and the creation of accounts. What the agent finds or proposes is kept as
 * findings, so the lists are queries by kind. A proposal that the user accepts comes back through
 * `onAcknowledged`, not through an `hr:` channel.
 */
import type { Finding, HrConfig, HrConfigPatch } from '../../../contract/index.ts'
import { handle, handleSuccess } from '../../frame/messages/index.ts'
import { getHrConfig, saveHrConfig } from '../../frame/settings/index.ts'
import { DEFAULT_WS_ID, db } from '../../frame/storage/index.ts'
import { doWork } from '../../frame/work/index.ts'
import { createHrAgent } from '../../records/agents/index.ts'
import { listFindings, onAcknowledged } from '../../records/governance/index.ts'
import { runHrHealthCheck } from './health.ts'
import { onHrProposalAcknowledged } from './promotion.ts'
import { executeProvision, proposeProvision } from './provisioning.ts'
import { runHrWeeklyReport } from './report.ts'
import { requireWork } from './rest.ts'

/**
 * The kinds that the health check files. One that is left out here would be stored, but not
 * listed.
 */
const HEALTH = ['hr_file_missing', 'hr_file_corrupt']
const PROPOSALS = [
  'hr_promotion_pending',
  'hr_skill_proposal',
  'provisioning_policy',
  'hr_provision_proposal',
]

export function registerHrHandlers(): void {
  onAcknowledged(onHrProposalAcknowledged)
  handle('hr:getConfig', getHrConfig)
  handle('hr:saveConfig', saveConfig)
  handle('hr:forceHealthCheck', () => {
    // The check itself just returns if the agent may not work. This throws first, so that whoever
    // asks reads why.
    requireWork()
    runHrHealthCheck()
  })
  handle('hr:forceReport', () => {
    requireWork()
    return doWork({ name: 'The weekly report of the HR agent' }, runHrWeeklyReport)
  })
  // No status is given, so resolved findings are listed too.
  handle('hr:listHealthFindings', () => findings(HEALTH))
  handle('hr:listReports', () => findings(['hr_weekly_report']))
  handle('hr:listProposals', () => findings(PROPOSALS, 'open'))
  handle('hr:proposeProvision', proposeProvision)
  handleSuccess('hr:executeProvision', executeProvision)
}

/** The findings of these kinds, the newest first. */
const findings = (kinds: readonly string[], status?: Finding['status']) =>
  listFindings(DEFAULT_WS_ID, { status }).filter(({ kind }) => kinds.includes(kind))

/** Saves the HR agent's settings. The agent itself is created when its onboarding is completed for the first time. */
function saveConfig({ agentName, onboardingComplete, agentId }: HrConfigPatch): HrConfig {
  return db.transaction(() => {
    // Read before saving, since `onboardingComplete` would be true afterwards and no agent would
    // be made.
    const before = getHrConfig()
    const saved = saveHrConfig({ agentName, onboardingComplete, agentId })
    if (!onboardingComplete || before.agentId || before.onboardingComplete) return saved
    const agent = createHrAgent(saved.agentName)
    console.log(`[HrAgent] Agent created: ${agent.id} (${agent.name})`)
    // Only the id is new; the fields left out keep what was saved above.
    return saveHrConfig({ agentId: agent.id })
  })
}
