/*
 * Checks which provider becomes the voice when none is chosen yet, with a stub in place of `tavik`
 * that records what `connectProvider` is asked.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { connectKnownProvider } from './connectKnownProvider.ts'

afterEach(() => vi.unstubAllGlobals())

const openai = { id: 'a', vendor: 'openai', enabled: true }
const openrouter = { id: 'b', vendor: 'openrouter', enabled: true }

// In the first row OpenRouter comes second in the list and still wins, since the order of
// `SPEAKING` decides.
test.each([
  ['OpenRouter, whichever was added first', [openai, openrouter], [['openrouter', 'b', '']]],
  ['who is switched on', [openai, { ...openrouter, enabled: false }], [['openai', 'a', '']]],
  ['nobody where none can', [{ ...openai, vendor: 'anthropic' }], []],
])('the first run has Kaelo speak through %s', async (_who, list, expected) => {
  const connected: unknown[] = []
  vi.stubGlobal('tavik', {
    providers: { list: async () => list },
    voice: {
      getConfig: async () => ({ voiceProviderId: '' }),
      connectProvider: async (...asked: unknown[]) => void connected.push(asked),
    },
  })
  await connectKnownProvider()
  expect(connected).toEqual(expected)
})
