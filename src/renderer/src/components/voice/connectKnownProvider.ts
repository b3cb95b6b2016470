const SPEAKING: readonly string[] = ['openai', 'openrouter']

/** Chooses one of the model providers as Kaelo's voice, if none is chosen. */
export async function connectKnownProvider() {
  const { voice, providers } = window.tavik
  if ((await voice.getConfig()).voiceProviderId) return undefined
  const known = (await providers.list()).find(({ vendor, enabled }) => enabled && SPEAKING.includes(vendor))
  return known && voice.connectProvider(known.vendor, known.id, '')
}
