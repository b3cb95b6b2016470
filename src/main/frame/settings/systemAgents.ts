import type { ChiefConfig, HrConfig, MemoryManagerConfig } from '../../../contract/index.ts'
import { CHIEF_NAME, flag, json, table, value } from '../storage/index.ts'

/** The fields that are to change. Null keeps a value, as if it were left out. */
type Changes<Config> = { readonly [Field in keyof Config]?: Config[Field] | null }
export type ChiefSettings = Changes<Omit<ChiefConfig, 'id' | 'createdAt'>>
export type HrSettings = Changes<Omit<HrConfig, 'id' | 'createdAt'>>

const THE_ROW = 'singleton'

const memoryManager = table<MemoryManagerConfig>('memory_manager_config', {
  agentName: value(),
  personality: value(),
  memoryPolicy: value(),
  onboardingComplete: flag(),
})

const chief = table<ChiefConfig>('chief_config', {
  id: value(),
  agentId: value(),
  agentName: { read: () => CHIEF_NAME, write: () => CHIEF_NAME },
  personality: value(),
  seedAnswers: json(undefined, {}),
  onboardingComplete: flag(),
  inAppControl: { read: stored => stored !== 0, write: Boolean },
  createdAt: value(),
})

const hr = table<HrConfig>('hr_config', {
  id: value(),
  agentId: value(),
  agentName: value(),
  onboardingComplete: flag(),
  createdAt: value(),
})

export function getMemoryManagerConfig(): MemoryManagerConfig {
  return (
    memoryManager.get(THE_ROW) ?? {
      agentName: 'Dadoz',
      personality: 'concise',
      memoryPolicy: 'Never store credentials. Always tag by agent and topic.',
      onboardingComplete: false,
    }
  )
}

export function saveMemoryManagerConfig(patch: Partial<MemoryManagerConfig>): void {
  memoryManager.update(THE_ROW, patch)
}

export const getChiefConfig = (): ChiefConfig => existing('chief_config', chief.get(THE_ROW))

/** Saves the chief's settings. Its name can't be changed, and seed answers are replaced as a whole. */
export function saveChiefConfig(patch: ChiefSettings): ChiefConfig {
  return existing('chief_config', chief.update(THE_ROW, given(patch)))
}

export const getHrConfig = (): HrConfig => existing('hr_config', hr.get(THE_ROW))

export function saveHrConfig(patch: HrSettings): HrConfig {
  return existing('hr_config', hr.update(THE_ROW, given(patch)))
}

const given = <Config>(patch: Changes<Config>) =>
  Object.fromEntries(Object.entries(patch).filter(([, setting]) => setting !== null)) as Partial<Config>

function existing<Config>(name: string, config: Config | null): Config {
  if (!config) throw new Error(`${name} singleton missing — runMigrations() not called`)
  return config
}
