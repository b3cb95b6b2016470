import { getApiKey } from '../../models/keys/index.ts'
import { listProviders } from '../../models/providers/index.ts'

interface CuModelSpec {
  readonly id: string
  readonly label: string
  /** What the vendor wants to hear for its tool of this generation. */
  readonly beta: string
  /** Quick and cheap enough to be the default. */
  readonly sonnetClass: boolean
}

const model = (id: string, label: string, sonnetClass: boolean, beta = '2025-11-24'): CuModelSpec => ({
  id,
  label,
  beta: `computer-use-${beta}`,
  sonnetClass,
})

/** The models that can work on a screen, in the order in which they are offered. */
export const CU_CAPABLE_MODELS: readonly CuModelSpec[] = [
  model('claude-sonnet-5', 'Claude Sonnet 5', true),
  model('claude-opus-4-8', 'Claude Opus 4.8', false),
  model('claude-opus-4-7', 'Claude Opus 4.7', false),
  model('claude-opus-4-6', 'Claude Opus 4.6', false),
  model('claude-sonnet-4-6', 'Claude Sonnet 4.6', true),
  model('claude-opus-4-5', 'Claude Opus 4.5', false),
  model('claude-sonnet-4-5', 'Claude Sonnet 4.5', true, '2025-01-24'),
  model('claude-haiku-4-5-20251001', 'Claude Haiku 4.5', true, '2025-01-24'),
]

export const DEFAULT_CU_MODEL_ID = 'claude-sonnet-5'

export const cuModelSpec = (id: string): CuModelSpec | undefined =>
  CU_CAPABLE_MODELS.find(each => each.id === id)

/** None without a key for the vendor that has them. */
export function availableCuModels(): { id: string; label: string }[] {
  const hasKey = listProviders().some(
    ({ id, vendor, enabled }) => vendor === 'anthropic' && enabled && getApiKey(id) !== null,
  )
  return hasKey ? CU_CAPABLE_MODELS.map(({ id, label }) => ({ id, label })) : []
}
