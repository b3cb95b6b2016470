const NAMES: Readonly<Record<string, string>> = { elevenlabs: 'ElevenLabs', openrouter: 'OpenRouter' }

/** What the user calls the service that speaks for Kaelo. */
export const providerName = (id: string) => NAMES[id] ?? 'OpenAI'
