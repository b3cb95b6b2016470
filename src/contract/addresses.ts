/** Every outside address of the system, whole: scheme, host, port and path. */
export const ADDRESSES = {
  anthropic: 'https://api.anthropic.com',
  openai: 'https://api.openai.com',
  openrouter: 'https://openrouter.ai',
  'google-generative': 'https://generativelanguage.googleapis.com',
  deepseek: 'https://api.deepseek.com',
  qwen: 'https://dashscope.aliyuncs.com',
  groq: 'https://api.groq.com',
  mistral: 'https://api.mistral.ai',
  xai: 'https://api.x.ai',
  perplexity: 'https://api.perplexity.ai',
  together: 'https://api.together.xyz',
  lmstudio: 'http://127.0.0.1:1234',
  ollama: 'http://127.0.0.1:11434',
  website: 'https://duvevov.example',
  'brave-search': 'https://api.search.brave.com',
  'brave-search-keys': 'https://api-dashboard.search.brave.com/app/keys',
  tavily: 'https://api.tavily.com',
  'tavily-keys': 'https://app.tavily.com/home',
  updates: 'https://updates.duvevov.example/stable/',
  github: 'https://api.github.com',
  notion: 'https://api.notion.com',
  stripe: 'https://api.stripe.com',
  'mcp-github': 'https://api.githubcopilot.com/mcp/',
  'mcp-google-drive': 'https://drivemcp.googleapis.com/mcp/v1',
  'mcp-slack': 'https://mcp.slack.com/mcp',
  'mcp-notion': 'https://mcp.notion.com/mcp',
} as const

export type AddressName = keyof typeof ADDRESSES

/** The only outside origins that the main window's content policy lets its page connect to. */
export const PAGE_CONNECTIONS: readonly string[] = [
  ADDRESSES.anthropic,
  ADDRESSES.openai,
  ADDRESSES.openrouter,
  ADDRESSES['google-generative'],
  ADDRESSES.github,
  ADDRESSES.notion,
  ADDRESSES.stripe,
]
