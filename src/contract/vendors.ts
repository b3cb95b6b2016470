export interface ModelInfo {
  readonly id: string
  readonly name: string
  readonly contextWindow: number
  readonly supportsStreaming: boolean
  readonly supportsTools: boolean
  /** Set if a server on this computer only passes on to the cloud what this model is asked. */
  readonly inCloud?: boolean
  readonly costPer1kInputTokens?: number
  readonly costPer1kOutputTokens?: number
}

/** What is known about a vendor of models without asking it. */
export interface ModelVendor {
  readonly name: string
  /** The vendor's name in lists. */
  readonly label: string
  readonly offeredIn: readonly ('first run' | 'settings')[]
  /** Runs on this computer and needs no key. */
  readonly local: boolean
  /**
   * The host, the path of its API, and a name by which another address can replace the host. Null if the user has to
   * enter the whole address.
   */
  readonly address: { readonly name: string; readonly host: string; readonly path: string } | null
  /** The page on which the vendor shows how much was used. */
  readonly console: string | null
  /** The page on which new users get a key or, for a vendor on this computer, its program. */
  readonly start: string | null
  /** How to get a model for that program. */
  readonly firstModel?: string
  /** The model for new providers. If empty, the first one that the vendor lists. */
  readonly defaultModel: string
  /**
   * Whether work without a chosen model always gets `defaultModel`, even if the user has set another default for the
   * provider.
   */
  readonly prefersDefault: boolean
  /** The models that are known without asking the vendor. */
  readonly models: readonly ModelInfo[]
}

/** The vendors in the order in which users see them. */
const RECORDS = {
  anthropic: {
    name: 'Anthropic',
    label: 'Anthropic',
    offeredIn: ['first run', 'settings'],
    local: false,
    address: { name: 'anthropic', host: 'https://api.anthropic.com', path: '' },
    console: 'https://console.anthropic.com/settings/usage',
    start: 'https://console.anthropic.com/settings/keys',
    defaultModel: 'claude-sonnet-4-6',
    prefersDefault: true,
    models: [
      model('claude-sonnet-4-6', 'Claude Sonnet 4.6', 200_000, true, [0.003, 0.015]),
      model('claude-opus-4-6', 'Claude Opus 4.6', 200_000, true, [0.015, 0.075]),
      model('claude-haiku-4-5-20251001', 'Claude Haiku 4.5', 200_000, true, [0.0008, 0.004]),
    ],
  },
  openai: {
    name: 'OpenAI',
    label: 'OpenAI',
    offeredIn: ['first run', 'settings'],
    local: false,
    address: { name: 'openai', host: 'https://api.openai.com', path: '/v1' },
    console: 'https://platform.openai.com/usage',
    start: 'https://platform.openai.com/api-keys',
    defaultModel: 'gpt-4o',
    prefersDefault: true,
    models: [
      model('gpt-4o', 'GPT-4o', 128_000, true, [0.005, 0.015]),
      model('gpt-4o-mini', 'GPT-4o Mini', 128_000, true, [0.00015, 0.0006]),
      model('gpt-6-luna', 'GPT-6 Luna', 128_000, true),
    ],
  },
  openrouter: {
    name: 'OpenRouter',
    label: 'OpenRouter',
    offeredIn: ['first run', 'settings'],
    local: false,
    address: { name: 'openrouter', host: 'https://openrouter.ai', path: '/api/v1' },
    console: 'https://openrouter.ai/activity',
    start: 'https://openrouter.ai/settings/keys',
    defaultModel: 'anthropic/claude-sonnet-4.6',
    prefersDefault: true,
    models: [
      model('anthropic/claude-sonnet-4.6', 'Claude Sonnet 4.6', 200_000, true),
      model('openai/gpt-4o', 'GPT-4o', 128_000, true),
      model('mistralai/mistral-large', 'Mistral Large', 128_000, true),
    ],
  },
  google: {
    name: 'Google AI',
    label: 'Google AI (Gemini)',
    offeredIn: ['first run', 'settings'],
    local: false,
    address: {
      name: 'google-generative',
      host: 'https://generativelanguage.googleapis.com',
      path: '/v1beta/openai/',
    },
    console: 'https://aistudio.google.com/usage',
    start: 'https://aistudio.google.com/apikey',
    defaultModel: 'gemini-3.8-flash',
    prefersDefault: false,
    models: [model('gemini-3.8-flash', 'Gemini 3.8 Flash', 1_048_576, true)],
  },
  deepseek: {
    name: 'Deepseek',
    label: 'Deepseek',
    offeredIn: ['settings'],
    local: false,
    address: { name: 'deepseek', host: 'https://api.deepseek.com', path: '/v1' },
    console: 'https://platform.deepseek.com/usage',
    start: 'https://platform.deepseek.com/api_keys',
    defaultModel: 'deepseek-flash',
    prefersDefault: false,
    models: [
      model('deepseek-flash', 'Deepseek Flash', 64_000, true),
      model('deepseek-v4-pro', 'Deepseek V4 Pro', 64_000, true),
    ],
  },
  groq: {
    name: 'Groq',
    label: 'Groq',
    offeredIn: ['first run', 'settings'],
    local: false,
    address: { name: 'groq', host: 'https://api.groq.com', path: '/openai/v1' },
    console: 'https://console.groq.com/dashboard/usage',
    start: 'https://console.groq.com/keys',
    defaultModel: 'openai/gpt-oss-120b',
    prefersDefault: false,
    models: [model('openai/gpt-oss-120b', 'GPT-OSS 120B', 131_072, true)],
  },
  mistral: {
    name: 'Mistral AI',
    label: 'Mistral AI',
    offeredIn: ['settings'],
    local: false,
    address: { name: 'mistral', host: 'https://api.mistral.ai', path: '/v1' },
    console: 'https://console.mistral.ai/usage',
    start: 'https://console.mistral.ai/api-keys',
    defaultModel: 'mistral-large-latest',
    prefersDefault: true,
    models: [
      model('mistral-large-latest', 'Mistral Large', 128_000, true),
      model('mistral-small-latest', 'Mistral Small', 128_000, true),
      model('codestral-latest', 'Codestral', 256_000, false),
    ],
  },
  xai: {
    name: 'xAI (Grok)',
    label: 'xAI (Grok)',
    offeredIn: ['settings'],
    local: false,
    address: { name: 'xai', host: 'https://api.x.ai', path: '/v1' },
    console: 'https://console.x.ai',
    start: 'https://console.x.ai',
    defaultModel: 'grok-4.3',
    prefersDefault: true,
    models: [model('grok-4.3', 'Grok 4.3', 131_072, true)],
  },
  perplexity: {
    name: 'Perplexity',
    label: 'Perplexity',
    offeredIn: [],
    local: false,
    address: { name: 'perplexity', host: 'https://api.perplexity.ai', path: '' },
    console: 'https://www.perplexity.ai/account/api',
    start: 'https://www.perplexity.ai/account/api',
    defaultModel: 'sonar-pro',
    prefersDefault: true,
    models: [model('sonar-pro', 'Sonar Pro', 200_000, false), model('sonar', 'Sonar', 128_000, false)],
  },
  together: {
    name: 'Together AI',
    label: 'Together AI',
    offeredIn: [],
    local: false,
    address: { name: 'together', host: 'https://api.together.xyz', path: '/v1' },
    console: 'https://api.together.ai/settings/billing',
    start: 'https://api.together.ai/settings/api-keys',
    defaultModel: '',
    prefersDefault: false,
    models: [],
  },
  ollama: {
    name: 'Ollama',
    label: 'Ollama (local)',
    offeredIn: ['first run', 'settings'],
    local: true,
    address: { name: 'ollama', host: 'http://127.0.0.1:11434', path: '' },
    console: null,
    start: 'https://ollama.com/download',
    firstModel: 'run “ollama pull llama3.2” in a terminal',
    defaultModel: '',
    prefersDefault: false,
    models: [],
  },
  lmstudio: {
    name: 'LM Studio',
    label: 'LM Studio (local)',
    offeredIn: ['settings'],
    local: true,
    address: { name: 'lmstudio', host: 'http://127.0.0.1:1234', path: '/v1' },
    console: null,
    start: 'https://lmstudio.ai',
    firstModel: 'load a model there',
    defaultModel: '',
    prefersDefault: false,
    models: [],
  },
  qwen: {
    name: 'Qwen (Alibaba)',
    label: 'Qwen (Alibaba)',
    offeredIn: ['settings'],
    local: false,
    address: null,
    console: 'https://bailian.console.aliyun.com',
    start: 'https://bailian.console.aliyun.com',
    defaultModel: 'qwen-max',
    prefersDefault: true,
    models: [
      model('qwen-max', 'Qwen Max', 32_000, true),
      model('qwen-plus', 'Qwen Plus', 131_072, true),
      model('qwen-turbo', 'Qwen Turbo', 1_000_000, true),
    ],
  },
  /** Any server with the interface that most vendors share. */
  custom: {
    name: 'Custom Provider',
    label: 'Custom Provider',
    offeredIn: ['first run', 'settings'],
    local: false,
    address: null,
    console: null,
    start: null,
    defaultModel: '',
    prefersDefault: false,
    models: [],
  },
} as const satisfies Readonly<Record<string, ModelVendor>>

export type ProviderVendor = keyof typeof RECORDS

export const VENDORS: Readonly<Record<ProviderVendor, ModelVendor>> = RECORDS

export const VENDOR_IDS = Object.keys(VENDORS) as readonly ProviderVendor[]

type Models = Readonly<Partial<Record<ProviderVendor, string>>>

/**
 * Models that only make pictures, video or speech, or turn speech into text. No vendor's default model can do that, so
 * if one of these ends, it has to be replaced here. The better vendor comes first.
 */
export const MEDIA_MODELS = {
  'image-gen': { openai: 'gpt-image-2.6-flare', google: 'gemini-3.1-flash-image' },
  'video-gen': { google: 'gemini-omni-1.2-flash' },
  tts: { openai: 'tts-1', openrouter: 'x-ai/grok-voice-tts-1.0' },
  stt: { openai: 'gpt-transcribe' },
} as const satisfies Record<string, Models>

/** The ability that a model needs for each kind of media. */
export const MAKING = { image: 'image-gen', audio: 'tts', video: 'video-gen' } as const

type VendorAddress = NonNullable<(typeof RECORDS)[ProviderVendor]['address']>['name']

export const VENDOR_ADDRESSES = Object.fromEntries(
  Object.values(VENDORS).flatMap(({ address }) => (address ? [[address.name, address.host]] : [])),
) as Readonly<Record<VendorAddress, string>>

function model(
  id: string,
  name: string,
  contextWindow: number,
  supportsTools: boolean,
  prices?: readonly [input: number, output: number],
): ModelInfo {
  const known = { id, name, contextWindow, supportsStreaming: true, supportsTools }
  return prices ? { ...known, costPer1kInputTokens: prices[0], costPer1kOutputTokens: prices[1] } : known
}
