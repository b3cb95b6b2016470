import type { ProviderVendor } from '../../../../contract/index.ts'

export interface VendorChoice {
  readonly id: ProviderVendor
  readonly label: string
  readonly defaultModel: string
  /** Runs on this computer and needs no key. */
  readonly local?: boolean
  /** Has no address of its own: the user gives one. */
  readonly asksAddress?: boolean
}

/** The vendors that the settings offer, in the order of the list. */
export const SETTINGS_VENDORS = [
  { id: 'anthropic', label: 'Anthropic', defaultModel: 'claude-sonnet-4-6' },
  { id: 'openai', label: 'OpenAI', defaultModel: 'gpt-4o' },
  { id: 'openrouter', label: 'OpenRouter', defaultModel: 'anthropic/claude-sonnet-4.6' },
  { id: 'google', label: 'Google AI (Gemini)', defaultModel: 'gemini-3.8-flash' },
  { id: 'deepseek', label: 'Deepseek', defaultModel: 'deepseek-flash' },
  { id: 'groq', label: 'Groq', defaultModel: 'openai/gpt-oss-120b' },
  { id: 'mistral', label: 'Mistral AI', defaultModel: 'mistral-large-latest' },
  { id: 'xai', label: 'xAI (Grok)', defaultModel: 'grok-4.3' },
  { id: 'ollama', label: 'Ollama (local)', defaultModel: '', local: true },
  { id: 'lmstudio', label: 'LM Studio (local)', defaultModel: '', local: true },
  { id: 'qwen', label: 'Qwen (Alibaba)', defaultModel: 'qwen-max', asksAddress: true },
  { id: 'custom', label: 'Custom Provider', defaultModel: '', asksAddress: true },
] as const satisfies readonly VendorChoice[]

/** Whether its models run on this computer, without a key. */
export const isLocalVendor = (id: ProviderVendor): boolean =>
  SETTINGS_VENDORS.some(vendor => vendor.id === id && 'local' in vendor)

/** Whether the user gave its address, and can change it. */
export const asksAddress = (id: ProviderVendor): boolean =>
  SETTINGS_VENDORS.some(vendor => vendor.id === id && 'asksAddress' in vendor)

type Offered = (typeof SETTINGS_VENDORS)[number]['id']

/** The few that the first run offers. */
export const PIPELINE_VENDORS: readonly VendorChoice[] = SETTINGS_VENDORS.filter(({ id }) =>
  (['anthropic', 'openai', 'openrouter', 'google', 'groq', 'ollama', 'custom'] as Offered[]).includes(id),
)

export function vendorChoice(id: Offered): VendorChoice {
  return SETTINGS_VENDORS.find(vendor => vendor.id === id) as VendorChoice
}
