import { useEffect, useState } from 'react'
import { failureSentence, messageOf } from '../../../shared/index.ts'

/** What the steps ask about the system's agents, held until the last of them. */
interface Answers {
  readonly mmName: string
  readonly mmPersonality: string
  readonly biometricEnabled: boolean
  readonly chiefPersonality: string
  readonly chiefQ1: string
  readonly chiefQ2: string
  readonly chiefQ3: string
  readonly hrName: string
}

export interface AnswerProps {
  answers: Answers
  change(answers: Partial<Answers>): void
}

const NOTHING_SAID: Answers = {
  mmName: '',
  mmPersonality: 'concise',
  biometricEnabled: false,
  chiefPersonality: 'warm',
  chiefQ1: '',
  chiefQ2: '',
  chiefQ3: '',
  hrName: '',
}

/** Starts from what is stored and saves only what the user has changed, so that a second run undoes nothing. */
export function useSetup() {
  const [stored, setStored] = useState<Partial<Answers>>({})
  const [changed, setChanged] = useState<Partial<Answers>>({})

  useEffect(() => {
    for (const read of [memoryManager, chief, hr, biometricUnlock]) {
      read().then(
        found => setStored(last => ({ ...last, ...found })),
        error => console.warn('[Onboarding] starts without what is stored:', error),
      )
    }
  }, [])

  const answers = { ...NOTHING_SAID, ...stored, ...changed }
  return {
    answers,
    change: (next: Partial<Answers>) => setChanged(last => ({ ...last, ...next })),
    save: (what: Included) => save(answers, changed, what),
  }
}

/** It has a name from the start. One that the user never chose is no answer. */
async function memoryManager(): Promise<Partial<Answers>> {
  const config = await window.tavik.memoryManager.getConfig()
  return config?.onboardingComplete ? { mmName: config.agentName, mmPersonality: config.personality } : {}
}

async function chief(): Promise<Partial<Answers>> {
  const { personality, seedAnswers } = await window.tavik.chief.getConfig()
  const { q1, q2, q3 } = seedAnswers
  return { chiefPersonality: personality, chiefQ1: text(q1), chiefQ2: text(q2), chiefQ3: text(q3) }
}

const text = (answer: unknown) => (typeof answer === 'string' ? answer : '')

const hr = async () => ({ hrName: (await window.tavik.hr.getConfig()).agentName })

async function biometricUnlock(): Promise<Partial<Answers>> {
  const { auth } = window.tavik
  const user = await auth.getUser()
  return user ? { biometricEnabled: await auth.getBiometricUnlockEnabled(user.id) } : {}
}

interface Included {
  readonly includeHr: boolean
  /** This computer can unlock by finger or face. */
  readonly biometric: boolean
}

/** One after the other, and on after a failure. Answers a sentence for each of those. */
async function save(answers: Answers, changed: Partial<Answers>, { includeHr, biometric }: Included) {
  const { auth, chief, hr, memoryManager } = window.tavik
  const { mmName, mmPersonality, chiefPersonality, hrName, biometricEnabled } = changed
  const { chiefQ1: q1, chiefQ2: q2, chiefQ3: q3 } = answers
  const answered = [changed.chiefQ1, changed.chiefQ2, changed.chiefQ3].some(answer => answer !== undefined)
  const onboardingComplete = true

  const failures: string[] = []
  async function attempt(what: string, request: () => Promise<unknown>) {
    const reason = await request().then(failureSentence, messageOf)
    if (reason) failures.push(`${what} could not be set up: ${reason}`)
  }

  await attempt('The memory manager', () =>
    memoryManager.saveConfig({
      ...(mmName?.trim() && { agentName: mmName }),
      ...(mmPersonality && { personality: mmPersonality }),
      onboardingComplete,
    }),
  )
  await attempt('Kaelo', () =>
    chief.saveConfig({
      ...(chiefPersonality && { personality: chiefPersonality }),
      ...(answered && { seedAnswers: { q1, q2, q3 } }),
      onboardingComplete,
    }),
  )
  if (includeHr) {
    await attempt('The HR agent', () =>
      hr.saveConfig({ ...(hrName?.trim() && { agentName: hrName }), onboardingComplete }),
    )
  }
  if (biometric && biometricEnabled !== undefined) {
    await attempt('Biometric unlock', async () => {
      const user = await auth.getUser()
      return user && auth.setBiometricUnlockEnabled({ userId: user.id, enabled: biometricEnabled })
    })
  }
  return failures
}
