import type { HrConfig, HrConfigPatch } from '../../contract/index.ts'
import { createHrAgent } from '../agents/index.ts'
import { handle } from '../messages/index.ts'
import { getHrConfig, saveHrConfig } from '../settings/index.ts'
import { db } from '../storage/index.ts'

export function registerHrHandlers(): void {
  handle('hr:getConfig', getHrConfig)
  handle('hr:saveConfig', saveConfig)
}

/** The HR agent comes into being when its onboarding is completed for the first time. */
function saveConfig({ agentName, onboardingComplete, agentId }: HrConfigPatch): HrConfig {
  return db.transaction(() => {
    const before = getHrConfig()
    const saved = saveHrConfig({ agentName, onboardingComplete, agentId })
    if (!onboardingComplete || before.agentId || before.onboardingComplete) return saved
    const agent = createHrAgent(saved.agentName)
    console.log(`[HrAgent] Agent created: ${agent.id} (${agent.name})`)
    return saveHrConfig({ agentId: agent.id })
  })
}
