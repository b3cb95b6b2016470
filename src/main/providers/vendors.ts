import type { ProviderType, ProviderVendor } from '../../contract/index.ts'
import { THIS_COMPUTER } from '../../contract/providers.ts'

export const PROVIDER_DISPLAY_NAMES: Readonly<Record<ProviderVendor, string>> = {
  anthropic: 'Anthropic',
  openai: 'OpenAI',
  openrouter: 'OpenRouter',
  google: 'Google AI',
  deepseek: 'Deepseek',
  qwen: 'Qwen (Alibaba)',
  groq: 'Groq',
  mistral: 'Mistral AI',
  xai: 'xAI (Grok)',
  perplexity: 'Perplexity',
  together: 'Together AI',
  ollama: 'Ollama',
  lmstudio: 'LM Studio',
  custom: 'Custom Provider',
}

/** They run on this computer and need no key. */
export const LOCAL_VENDORS: readonly ProviderVendor[] = ['ollama', 'lmstudio']

export const ANTHROPIC_VENDORS: readonly ProviderVendor[] = ['anthropic']

/** A server of the user's own is local if it runs on this computer. */
export function providerType(vendor: ProviderVendor, baseUrl?: string | null): ProviderType {
  if (LOCAL_VENDORS.includes(vendor)) return 'local'
  const isHere = vendor === 'custom' && baseUrl && URL.canParse(baseUrl)
  return isHere && THIS_COMPUTER.test(new URL(baseUrl).hostname) ? 'local' : 'cloud'
}
