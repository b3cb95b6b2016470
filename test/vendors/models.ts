import { type ProviderVendor, VENDORS } from '../../src/contract/vendors.ts'

/** A model, as its vendor describes it. */
export interface Model {
  readonly id: string
  /** How many tokens the model can hold. */
  readonly context: number
  /** What the model can do. A chat needs "completion". */
  readonly capabilities: readonly string[]
  /** Runs at the vendor of a server on this computer, which only passes requests on. */
  readonly remote?: boolean
  /** Only the first request has it loaded, with this context. Until then, the list shows the longest one. */
  readonly onDemand?: boolean
  /** For how many tokens the computer has memory. Only Ollama is asked for more than that. */
  readonly memory?: number
}

/** A model, or only the id of one that can chat. */
export type Offer = string | (Partial<Model> & Pick<Model, 'id'>)

export function modelOf(offer: Offer): Model {
  const { id, ...more } = typeof offer === 'string' ? { id: offer } : offer
  const capabilities = /embed/.test(id) ? ['embedding'] : ['completion', 'tools']
  return { id, context: 131_072, capabilities, remote: /[:-]cloud$/.test(id), ...more }
}

/** Some of the models that the real vendors list. The first ones can't chat. */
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
  ollama: ['nomic-embed-text:latest', 'gemma4:cloud', 'llama3.2:latest'],
  lmstudio: ['text-embedding-nomic-embed-text-v1.5', 'qwen3-8b'],
  custom: ['custom-small', 'custom-large'],
}

/**
 * The models that a vendor lists, unless a test sets others. The default model for new providers is always among them.
 */
export const offersOf = (vendor: string): readonly Offer[] =>
  OFFERED[vendor] ?? [VENDORS[vendor as ProviderVendor]?.defaultModel || 'any-model']

/**
 * Finds a model by its name in a request. Google's list has a folder before each name, and Ollama's a tag after it;
 * requests can leave both out.
 */
export const findModel = (models: readonly Model[], asked: string): Model | undefined =>
  models.find(({ id }) => [asked, `models/${asked}`, `${asked}:latest`].includes(id))

/** A model in the form that Ollama gives. */
export const shown = ({ context, capabilities }: Model) => ({
  details: { family: 'llama', format: 'gguf' },
  model_info: { 'general.architecture': 'llama', 'llama.context_length': context },
  capabilities,
})

/** A model in the form that LM Studio gives. */
export const listed = ({ id, context, capabilities, onDemand }: Model) => ({
  type: capabilities.includes('completion') ? 'llm' : 'embedding',
  key: id,
  max_context_length: 131_072,
  loaded_instances: onDemand ? [] : [{ id, config: { context_length: context } }],
})
