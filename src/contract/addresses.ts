/** Every outside address of the system, whole: scheme, host, port and path. */
export const ADDRESSES = {
  anthropic: 'https://api.anthropic.com',
  openai: 'https://api.openai.com',
  openrouter: 'https://openrouter.ai',
  'google-generative': 'https://generativelanguage.googleapis.com',
  elevenlabs: 'https://api.elevenlabs.io',
  deepseek: 'https://api.deepseek.com',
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
  'google-sign-in': 'https://accounts.google.com',
  'google-tokens': 'https://oauth2.googleapis.com',
  'google-apis': 'https://www.googleapis.com',
  'google-admin': 'https://admin.googleapis.com',
  gmail: 'https://gmail.googleapis.com',
  'google-docs': 'https://docs.googleapis.com',
  'google-sheets': 'https://sheets.googleapis.com',
  'google-slides': 'https://slides.googleapis.com',
  'google-meet': 'https://meet.googleapis.com',
  'google-editors': 'https://docs.google.com',
  'google-drive': 'https://drive.google.com',
  'microsoft-sign-in': 'https://login.microsoftonline.com',
  'microsoft-graph': 'https://graph.microsoft.com',
  'mcp-github': 'https://api.githubcopilot.com/mcp/',
  'mcp-google-drive': 'https://drivemcp.googleapis.com/mcp/v1',
  'mcp-slack': 'https://mcp.slack.com/mcp',
  'mcp-notion': 'https://mcp.notion.com/mcp',
  // Where the user's browser comes back to from a sign-in, on this computer. The vendors know these addresses.
  'google-callback': 'http://localhost:8765/callback',
  'microsoft-callback': 'http://localhost:8766/callback',
  'mcp-callback': 'http://localhost:8767/callback',
} as const

export type AddressName = keyof typeof ADDRESSES

/** The pages on which vendors show what was used, by vendor. The user's browser opens them. */
export const VENDOR_CONSOLES: Readonly<Record<string, string>> = {
  anthropic: 'https://console.anthropic.com/settings/usage',
  openai: 'https://platform.openai.com/usage',
  openrouter: 'https://openrouter.ai/activity',
  google: 'https://aistudio.google.com/usage',
  deepseek: 'https://platform.deepseek.com/usage',
  qwen: 'https://bailian.console.aliyun.com',
  groq: 'https://console.groq.com/dashboard/usage',
  mistral: 'https://console.mistral.ai/usage',
  xai: 'https://console.x.ai',
  perplexity: 'https://www.perplexity.ai/account/api',
  together: 'https://api.together.ai/settings/billing',
}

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
