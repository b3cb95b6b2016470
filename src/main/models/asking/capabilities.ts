import type { ProviderVendor } from '../../../contract/index.ts'
import { MEDIA_MODELS, VENDOR_IDS, VENDORS } from '../../../contract/vendors.ts'

type Models = Readonly<Partial<Record<ProviderVendor, string>>>

/**
 * With "tools", a model may use some, and callers cope with an answer that uses none: every vendor will do. With
 * "tool-choice" it has to take one, which not every vendor's interface can ask for.
 */
export type Capability =
  'text' | 'tools' | 'tool-choice' | 'vision' | 'computer-use' | keyof typeof MEDIA_MODELS

/** Only says who can do it. The model is chosen from a list in the settings of computer use. */
const SCREEN_MODELS: Models = { anthropic: 'claude-sonnet-5' }

/** By vendor, the models of a kind of work that not every provider can do; else null. */
export function mediaModels(capability: Capability): Models | null {
  if (capability === 'computer-use') return SCREEN_MODELS
  return capability in MEDIA_MODELS ? MEDIA_MODELS[capability as keyof typeof MEDIA_MODELS] : null
}

/** The model that a chosen provider is asked for first; vendors that are missing here use the record's default model. */
export const CAPABLE_MODELS: Models = Object.fromEntries(
  VENDOR_IDS.filter(id => VENDORS[id].prefersDefault).map(id => [id, VENDORS[id].defaultModel]),
)
