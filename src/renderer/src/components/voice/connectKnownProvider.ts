const SPEAKING: readonly string[] = ['openai', 'openrouter']

/** Has one of the model providers speak for Kaelo, unless somebody does already. */
export async function connectKnownProvider() {
  const { voice, providers } = window.tavik
  if ((await voice.getConfig()).voiceProviderId) return undefined
  const known = (await providers.list()).find(({ vendor, enabled }) => enabled && SPEAKING.includes(vendor))
  return known && voice.connectProvider(known.vendor, known.id, '')
}
