import { type ProviderVendor, VENDORS } from '../../src/contract/vendors.ts'

/** What a vendor knows of one of its models. */
export interface Model {
  readonly id: string
  /** How many tokens it can hold. */
  readonly context: number
  /** "completion" is what a chat needs. */
  readonly capabilities: readonly string[]
}

/** An id alone stands for a model that can chat. */
export type Offer = string | (Partial<Model> & Pick<Model, 'id'>)

export function modelOf(offer: Offer): Model {
  const { id, ...more } = typeof offer === 'string' ? { id: offer } : offer
  const capabilities = /embed/.test(id) ? ['embedding'] : ['completion', 'tools']
  return { id, context: 131_072, capabilities, ...more }
}

/** What the real vendors list, in part. Those that come first are no models for a chat. */
const OFFERED: Readonly<Record<string, readonly Offer[]>> = {
  anthropic: [
    ...['claude-sonnet-4-6', 'claude-opus-4-6', 'claude-haiku-4-5-20251001', 'claude-opus-4-8'],
    'claude-sonnet-5',
  ],
  openai: ['text-embedding-3-small', 'whisper-1', 'tts-1', 'gpt-4o', 'gpt-6-luna', 'gpt-image-2.6-flare'],
  google: ['models/gemini-embedding-001', 'models/gemini-3.8-flash', 'models/gemini-3.1-flash-image'],
  openrouter: ['anthropic/claude-sonnet-4.6', 'openai/gpt-6-luna'],
  groq: ['whisper-large-v3', 'openai/gpt-oss-120b'],
  deepseek: ['deepseek-flash', 'deepseek-v4-pro'],
  mistral: ['mistral-embed', 'mistral-large-latest', 'magistral-medium-latest'],
  xai: ['grok-4.3', 'grok-3'],
  perplexity: ['sonar-pro', 'sonar'],
  together: ['openai/gpt-oss-20b'],
  qwen: ['text-embedding-v4', 'qwen-max', 'qwen-plus'],
  ollama: ['nomic-embed-text:latest', 'llama3.2:latest'],
  lmstudio: ['text-embedding-nomic-embed-text-v1.5', 'qwen3-8b'],
  custom: ['custom-small', 'custom-large'],
}

/** What a vendor lists until a test says otherwise: at least the model that its new providers ask for. */
export const offersOf = (vendor: string): readonly Offer[] =>
  OFFERED[vendor] ?? [VENDORS[vendor as ProviderVendor]?.defaultModel || 'any-model']

/** Google's list has a folder before each name, and Ollama's a tag after it; requests may leave them out. */
export const findModel = (models: readonly Model[], asked: string): Model | undefined =>
  models.find(({ id }) => [asked, `models/${asked}`, `${asked}:latest`].includes(id))

/** As Ollama tells it. */
export const shown = ({ context, capabilities }: Model) => ({
  details: { family: 'llama', format: 'gguf' },
  model_info: { 'general.architecture': 'llama', 'llama.context_length': context },
  capabilities,
})

/** As LM Studio tells it, with all models loaded. */
export const loaded = ({ id, context, capabilities }: Model) => ({
  type: capabilities.includes('completion') ? 'llm' : 'embedding',
  key: id,
  max_context_length: 131_072,
  loaded_instances: [{ id, config: { context_length: context } }],
})
