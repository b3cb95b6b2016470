import type { ChiefConfig, HrConfig, MemoryManagerConfig } from '../../contract/index.ts'
import { CHIEF_NAME, flag, json, type Table, table, value } from '../storage/index.ts'

/** What can be saved; null keeps a value, as leaving it out does. */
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
  memoryManager.update(THE_ROW, patch, ['agentName', 'personality', 'memoryPolicy', 'onboardingComplete'])
}

export const getChiefConfig = (): ChiefConfig => existing('chief_config', chief.get(THE_ROW))

/** The chief's name can't be changed. Seed answers are replaced as a whole. */
export function saveChiefConfig(patch: ChiefSettings): ChiefConfig {
  const fields = [
    'agentId',
    'agentName',
    'personality',
    'seedAnswers',
    'onboardingComplete',
    'inAppControl',
  ] as const
  return existing('chief_config', save(chief, patch, fields))
}

export const getHrConfig = (): HrConfig => existing('hr_config', hr.get(THE_ROW))

export function saveHrConfig(patch: HrSettings): HrConfig {
  return existing('hr_config', save(hr, patch, ['agentId', 'agentName', 'onboardingComplete']))
}

function save<Config>(
  configs: Table<Config>,
  patch: Changes<NoInfer<Config>>,
  fields: readonly (keyof Config)[],
) {
  const given = Object.entries(patch).filter(([, setting]) => setting !== null)
  return configs.update(THE_ROW, Object.fromEntries(given) as Partial<Config>, fields)
}

function existing<Config>(name: string, config: Config | null): Config {
  if (!config) throw new Error(`${name} singleton missing — runMigrations() not called`)
  return config
}
