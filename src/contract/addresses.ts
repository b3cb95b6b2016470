import { VENDOR_ADDRESSES } from './vendors.ts'

/** All outside addresses of the system, with scheme, host, port and path. */
export const ADDRESSES = {
  ...VENDOR_ADDRESSES,
  elevenlabs: 'https://api.elevenlabs.io',
  website: 'https://duvevov.example',
  'brave-search': 'https://api.search.brave.com',
  'brave-search-keys': 'https://api-dashboard.search.brave.com/app/keys',
  tavily: 'https://api.tavily.com',
  'tavily-keys': 'https://app.tavily.com/home',
  'speech-model': 'https://huggingface.co/ggerganov/whisper.cpp/resolve/main/ggml-small.bin',
  updates: 'https://updates.duvevov.example/stable/',
  'skill-catalogue': 'https://skills.duvevov.example',
  github: 'https://api.github.com',
  'github-files': 'https://raw.githubusercontent.com',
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
  // The addresses on this computer to which the browser comes back from a sign-in. They are registered with the
  // vendors.
  'google-callback': 'http://localhost:8765/callback',
  'microsoft-callback': 'http://localhost:8766/callback',
  'mcp-callback': 'http://localhost:8767/callback',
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
