import type { ProviderVendor } from '../../contract/index.ts'

export type Capability = 'text' | 'tools' | 'vision' | 'image-gen' | 'tts' | 'stt'

/** Which vendors can serve a capability. Tools are open to all: callers cope with answers that use none. */
export const CAPABILITY_VENDORS: Readonly<Record<Capability, 'all' | readonly ProviderVendor[]>> = {
  text: 'all',
  tools: 'all',
  vision: [],
  'image-gen': ['openai', 'google'],
  tts: ['openai', 'openrouter'],
  stt: ['openai', 'openrouter'],
}

/** The model that a chosen provider is asked for; vendors that are missing here use the record's default model. */
export const CAPABLE_MODELS: Readonly<Partial<Record<ProviderVendor, string>>> = {
  anthropic: 'claude-sonnet-4-6',
  openai: 'gpt-4o',
  google: 'gemini-2.0-flash',
  groq: 'llama-3.3-70b-versatile',
  openrouter: 'anthropic/claude-sonnet-4-6',
  deepseek: 'deepseek-chat',
  mistral: 'mistral-large-latest',
  xai: 'grok-3',
  qwen: 'qwen-max',
  perplexity: 'sonar-pro',
  together: 'meta-llama/Llama-3-70b-chat-hf',
}
