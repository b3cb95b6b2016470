import type { ChiefConfig, ChiefConfigPatch } from '../../../contract/index.ts'
import { createChiefAgent } from '../../agents/index.ts'
import { getChiefConfig, saveChiefConfig } from '../../settings/index.ts'
import { CHIEF_NAME, db, getAppPref, setAppPref } from '../../storage/index.ts'

const RENAMED_FROM = 'chief_renamed_from'

/** The chief comes into being when its onboarding is completed for the first time. */
export function saveConfig(patch: ChiefConfigPatch): ChiefConfig {
  const { personality, seedAnswers, onboardingComplete, agentId } = patch
  return db.transaction(() => {
    const before = getChiefConfig()
    const saved = saveChiefConfig({ personality, seedAnswers, onboardingComplete, agentId })
    if (!onboardingComplete || before.agentId || before.onboardingComplete) return saved
    const chief = createChiefAgent(CHIEF_NAME, saved.personality)
    console.log(`[Chief] Agent created: ${chief.id} (${chief.name})`)
    return saveChiefConfig({ agentId: chief.id })
  })
}

export function takeRenameNotice(): { from: string | null } {
  const from = getAppPref(RENAMED_FROM) || null
  if (from) setAppPref(RENAMED_FROM, '')
  return { from }
}
