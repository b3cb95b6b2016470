import type { ProviderVendor } from '../../contract/index.ts'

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
