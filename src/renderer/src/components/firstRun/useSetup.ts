import { useEffect, useState } from 'react'
import { failureSentence, messageOf } from '../../../shared/index.ts'

/** The steps whose answers are stored. */
export type SavedStep = keyof typeof SAVED

/** What the steps ask about the system's agents. */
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
export function useSetup(done: readonly string[]) {
  const [stored, setStored] = useState<Partial<Answers>>({})
  const [changed, setChanged] = useState<Partial<Answers>>({})
  const [unsaved, setUnsaved] = useState<readonly string[]>([])

  useEffect(() => {
    for (const read of [memoryManager, chief, hr, biometricUnlock]) {
      read().then(
        found => setStored(last => ({ ...last, ...found })),
        error => console.warn('[Onboarding] starts without what is stored:', error),
      )
    }
  }, [])

  // An earlier version saved nothing before the end.
  // biome-ignore lint/correctness/useExhaustiveDependencies: what was done when this run began
  useEffect(() => {
    for (const step of ['memory', 'chief'] as const) {
      if (done.includes(step))
        void setUpLate(step).then(report(step), error => report(step)(messageOf(error)))
    }
  }, [])
  const report = (step: SavedStep) => (reason: string | null) => {
    if (reason) setUnsaved(last => [...last, `${SAVED[step].what} could not be set up: ${reason}`])
  }

  const answers = { ...NOTHING_SAID, ...stored, ...changed }
  return {
    answers,
    change: (next: Partial<Answers>) => setChanged(last => ({ ...last, ...next })),
    /** What couldn't be saved, in sentences. The user can go on all the same. */
    unsaved,
    /** Called at the end of a step, whose answers then outlive the application. */
    async save(step: SavedStep): Promise<void> {
      report(step)(await SAVED[step].request(answers, changed).then(failureSentence, messageOf))
    },
  }
}

/** Creates an agent if its step was done in an earlier run that didn't create it. */
async function setUpLate(step: 'memory' | 'chief'): Promise<string | null> {
  const kept = window.tavik[step === 'chief' ? 'chief' : 'memoryManager']
  const config = await kept.getConfig()
  return config?.onboardingComplete ? null : failureSentence(await kept.saveConfig({ onboardingComplete }))
}

/** The stored answers about the memory manager. Before it is set up, its name isn't the user's choice. */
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

interface Saved {
  readonly what: string
  request(answers: Answers, changed: Partial<Answers>): Promise<unknown>
}

const onboardingComplete = true

const SAVED = {
  memory: {
    what: 'The memory manager',
    request: (_, { mmName, mmPersonality }) =>
      window.tavik.memoryManager.saveConfig({
        ...(mmName && { agentName: mmName.trim() }),
        ...(mmPersonality && { personality: mmPersonality }),
        onboardingComplete,
      }),
  },
  security: {
    what: 'Biometric unlock',
    async request(_, { biometricEnabled }) {
      const { auth } = window.tavik
      const user = biometricEnabled === undefined ? null : await auth.getUser()
      return user && auth.setBiometricUnlockEnabled({ userId: user.id, enabled: biometricEnabled === true })
    },
  },
  chief: {
    what: 'Kaelo',
    request({ chiefQ1: q1, chiefQ2: q2, chiefQ3: q3 }, changed) {
      const { chiefPersonality } = changed
      const answered = [changed.chiefQ1, changed.chiefQ2, changed.chiefQ3].some(
        answer => answer !== undefined,
      )
      return window.tavik.chief.saveConfig({
        ...(chiefPersonality && { personality: chiefPersonality }),
        ...(answered && { seedAnswers: { q1, q2, q3 } }),
        onboardingComplete,
      })
    },
  },
  hr: {
    what: 'The HR agent',
    request: (_, { hrName }) =>
      window.tavik.hr.saveConfig({ ...(hrName && { agentName: hrName.trim() }), onboardingComplete }),
  },
} satisfies Readonly<Record<string, Saved>>
