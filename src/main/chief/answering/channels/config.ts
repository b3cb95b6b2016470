import type { ChiefConfig, ChiefConfigPatch } from '../../../../contract/index.ts'
import { getChiefConfig, saveChiefConfig } from '../../../frame/settings/index.ts'
import { CHIEF_NAME, db, getAppPref, setAppPref } from '../../../frame/storage/index.ts'
import { appendUserFact, createChiefAgent } from '../../../records/agents/index.ts'

const RENAMED_FROM = 'chief_renamed_from'

/** What the onboarding asks, as the chief reads the answers. */
const SEED_QUESTIONS: Readonly<Record<string, string>> = {
  q1: 'Priorities to keep in mind',
  q2: 'How the user prefers updates',
  q3: 'How the user works',
}

/** The chief comes into being when its onboarding is completed for the first time. */
export function saveConfig(patch: ChiefConfigPatch): ChiefConfig {
  const { personality, seedAnswers, onboardingComplete, agentId } = patch
  return db.transaction(() => {
    const before = getChiefConfig()
    const saved = saveChiefConfig({ personality, seedAnswers, onboardingComplete, agentId })
    if (before.agentId) return told(saved, before.seedAnswers)
    if (!onboardingComplete || before.onboardingComplete) return saved
    const chief = createChiefAgent(CHIEF_NAME, saved.personality)
    console.log(`[Chief] Agent created: ${chief.id} (${chief.name})`)
    return told(saveChiefConfig({ agentId: chief.id }))
  })
}

/** Adds new answers to what the chief knows about its user. Otherwise it would never use them. */
function told(config: ChiefConfig, known: ChiefConfig['seedAnswers'] = {}): ChiefConfig {
  for (const [id, question] of Object.entries(SEED_QUESTIONS)) {
    const answer = config.seedAnswers[id]
    if (config.agentId && typeof answer === 'string' && answer.trim() && answer !== known[id]) {
      appendUserFact(config.agentId, `${question}: ${answer}`)
    }
  }
  return config
}

export function takeRenameNotice(): { from: string | null } {
  const from = getAppPref(RENAMED_FROM) || null
  if (from) setAppPref(RENAMED_FROM, '')
  return { from }
}
