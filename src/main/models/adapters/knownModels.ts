import type { ModelInfo, ProviderVendor } from '../../../contract/index.ts'

type Prices = readonly [input: number, output: number]

function model(
  id: string,
  name: string,
  contextWindow: number,
  supportsTools: boolean,
  prices?: Prices,
): ModelInfo {
  const known = { id, name, contextWindow, supportsStreaming: true, supportsTools }
  return prices ? { ...known, costPer1kInputTokens: prices[0], costPer1kOutputTokens: prices[1] } : known
}

const KNOWN_MODELS: Readonly<Partial<Record<ProviderVendor, readonly ModelInfo[]>>> = {
  anthropic: [
    model('claude-sonnet-4-6', 'Claude Sonnet 4.6', 200_000, true, [0.003, 0.015]),
    model('claude-opus-4-6', 'Claude Opus 4.6', 200_000, true, [0.015, 0.075]),
    model('claude-haiku-4-5-20251001', 'Claude Haiku 4.5', 200_000, true, [0.0008, 0.004]),
  ],
  openai: [
    model('gpt-4o', 'GPT-4o', 128_000, true, [0.005, 0.015]),
    model('gpt-4o-mini', 'GPT-4o Mini', 128_000, true, [0.00015, 0.0006]),
    model('o3-mini', 'o3-mini', 200_000, true),
    model('o4-mini', 'o4-mini', 200_000, true),
  ],
  google: [
    model('gemini-2.5-pro', 'Gemini 2.5 Pro', 1_048_576, true),
    model('gemini-2.5-flash', 'Gemini 2.5 Flash', 1_048_576, true),
    model('gemini-2.0-flash', 'Gemini 2.0 Flash', 1_048_576, true),
  ],
  deepseek: [
    model('deepseek-chat', 'Deepseek Chat (V3)', 64_000, true, [0.00027, 0.0011]),
    model('deepseek-reasoner', 'Deepseek R1', 64_000, false, [0.00055, 0.0022]),
  ],
  qwen: [
    model('qwen-max', 'Qwen Max', 32_000, true),
    model('qwen-plus', 'Qwen Plus', 131_072, true),
    model('qwen-turbo', 'Qwen Turbo', 1_000_000, true),
  ],
  groq: [
    model('llama-3.3-70b-versatile', 'Llama 3.3 70B', 128_000, true),
    model('llama-3.1-8b-instant', 'Llama 3.1 8B', 128_000, true),
    model('mixtral-8x7b-32768', 'Mixtral 8x7B', 32_768, true),
  ],
  mistral: [
    model('mistral-large-latest', 'Mistral Large', 128_000, true),
    model('mistral-small-latest', 'Mistral Small', 128_000, true),
    model('codestral-latest', 'Codestral', 256_000, false),
  ],
  xai: [model('grok-3', 'Grok 3', 131_072, true), model('grok-3-mini', 'Grok 3 Mini', 131_072, true)],
  perplexity: [model('sonar-pro', 'Sonar Pro', 200_000, false), model('sonar', 'Sonar', 128_000, false)],
  openrouter: [
    model('anthropic/claude-sonnet-4-6', 'Claude Sonnet 4.6', 200_000, true),
    model('openai/gpt-4o', 'GPT-4o', 128_000, true),
    model('google/gemini-2.5-pro', 'Gemini 2.5 Pro', 1_048_576, true),
    model('deepseek/deepseek-chat', 'Deepseek V3', 64_000, true),
    model('meta-llama/llama-3.3-70b-instruct', 'Llama 3.3 70B', 131_072, false),
    model('x-ai/grok-3', 'Grok 3', 131_072, true),
    model('mistralai/mistral-large', 'Mistral Large', 128_000, true),
  ],
  lmstudio: [model('local-model', 'Local Model (LM Studio)', 8192, false)],
}

/** What is known of a vendor's models without asking it. */
export const getKnownModels = (vendor: ProviderVendor): ModelInfo[] => [...(KNOWN_MODELS[vendor] ?? [])]
