import type { ProviderVendor } from '../../contract/index.ts'
import { MEDIA_MODELS, VENDOR_IDS, VENDORS } from '../../contract/vendors.ts'

type Models = Readonly<Partial<Record<ProviderVendor, string>>>

/**
 * "tools" is open to all vendors, as "text" is: callers cope with answers that use none. "tool-choice" always ends with
 * one, and not every vendor's interface has it.
 */
export type Capability =
  'text' | 'tools' | 'tool-choice' | 'vision' | 'computer-use' | keyof typeof MEDIA_MODELS

/** Whoever asks has a list of its own, from which the user chooses. */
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
