const NAMES: Readonly<Record<string, string>> = { elevenlabs: 'ElevenLabs', openrouter: 'OpenRouter' }

/** The name of the service that speaks for Kaelo. */
export const providerName = (id: string) => NAMES[id] ?? 'OpenAI'
