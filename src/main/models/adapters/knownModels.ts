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
    model('gpt-6-luna', 'GPT-6 Luna', 128_000, true),
  ],
  google: [model('gemini-3.8-flash', 'Gemini 3.8 Flash', 1_048_576, true)],
  deepseek: [
    model('deepseek-flash', 'Deepseek Flash', 64_000, true),
    model('deepseek-v4-pro', 'Deepseek V4 Pro', 64_000, true),
  ],
  qwen: [
    model('qwen-max', 'Qwen Max', 32_000, true),
    model('qwen-plus', 'Qwen Plus', 131_072, true),
    model('qwen-turbo', 'Qwen Turbo', 1_000_000, true),
  ],
  groq: [model('openai/gpt-oss-120b', 'GPT-OSS 120B', 131_072, true)],
  mistral: [
    model('mistral-large-latest', 'Mistral Large', 128_000, true),
    model('mistral-small-latest', 'Mistral Small', 128_000, true),
    model('codestral-latest', 'Codestral', 256_000, false),
  ],
  xai: [model('grok-4.3', 'Grok 4.3', 131_072, true)],
  perplexity: [model('sonar-pro', 'Sonar Pro', 200_000, false), model('sonar', 'Sonar', 128_000, false)],
  openrouter: [
    model('anthropic/claude-sonnet-4.6', 'Claude Sonnet 4.6', 200_000, true),
    model('openai/gpt-4o', 'GPT-4o', 128_000, true),
    model('mistralai/mistral-large', 'Mistral Large', 128_000, true),
  ],
}

/** What lists name beside the models that can chat. */
const OTHER_MODELS =
  /embed|whisper|transcri|tts|speech|voice|audio|realtime|image|imagen|dall-e|veo|sora|video|lyria|gemini-omni|moderation|guard|rerank|ocr|babbage|davinci|turbo-instruct/i

/** As far as its name tells. */
export const isChatModel = (id: string): boolean => !OTHER_MODELS.test(id)

/** What is known of a vendor's models without asking it. */
export const getKnownModels = (vendor: ProviderVendor): ModelInfo[] => [...(KNOWN_MODELS[vendor] ?? [])]
