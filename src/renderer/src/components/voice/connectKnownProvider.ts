/** Who speaks with the key that they have for models. The better one comes first. */
const SPEAKING = ['openrouter', 'openai'] as const

/** Chooses one of the model providers as Kaelo's voice, if none is chosen. */
export async function connectKnownProvider() {
  const { voice, providers } = window.tavik
  if ((await voice.getConfig()).voiceProviderId) return undefined
  const ready = (await providers.list()).filter(({ enabled }) => enabled)
  const [known] = SPEAKING.flatMap(speaking => ready.filter(({ vendor }) => vendor === speaking))
  return known && voice.connectProvider(known.vendor, known.id, '')
}
