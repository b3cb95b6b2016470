import { vendors } from '../../../../test/outside.ts'
import '../../frame/storage/testing.ts'

import { expect, test } from 'vitest'
import { request } from '../../../../test/request.ts'
import { serveTranscripts } from '../../../../test/vendors/speech.ts'
import type { ProviderVendor } from '../../../contract/index.ts'
import { setProviders } from '../../models/asking/testing.ts'
import { registerVoiceHandlers } from './index.ts'
import { resolveSttRoute } from './transcription.ts'

registerVoiceHandlers()

const provider = (id: string, vendor: ProviderVendor, enabled = true) => ({ id, vendor, name: id, enabled })
const none = { sttProviderId: '', sttApiKeyId: '' }

test('the first OpenAI provider that is enabled transcribes, unless another is chosen', () => {
  // Being enabled counts only when nobody is chosen: then "a" is passed over for "c", yet "a" is
  // used once the settings name it. An id that matches no provider is kept, and serves as its own
  // label.
  const providers = [provider('a', 'openai', false), provider('b', 'openrouter'), provider('c', 'openai')]
  expect(resolveSttRoute(none, providers)).toEqual({ keyId: 'c', label: 'c' })
  expect(resolveSttRoute({ ...none, sttApiKeyId: 'a' }, providers)).toEqual({ keyId: 'a', label: 'a' })
  expect(resolveSttRoute({ ...none, sttApiKeyId: 'gone' }, providers)).toEqual({
    keyId: 'gone',
    label: 'gone',
  })
})

// In the third case no provider matches, so the id's own text gives OpenRouter away. In the fourth
// the provider is found, and its vendor rules it out.
test.each([
  [none, [], /^No speech-to-text provider is configured\./],
  [none, [provider('b', 'openrouter')], /^OpenRouter is configured, but/],
  [{ ...none, sttApiKeyId: 'OpenRouter-1' }, [], /through OpenRouter yet/],
  [{ ...none, sttApiKeyId: 'd' }, [provider('d', 'anthropic')], /through d yet.* d still works for chat/],
])('with %j and %j the user reads who could', (settings, providers, reason) =>
  expect(() => resolveSttRoute(settings, providers)).toThrow(reason),
)

const WEBM = Buffer.concat([Buffer.from('1a45dfa3', 'hex'), Buffer.alloc(2000)]).toString('base64')

test('a recording becomes its words, and silence none; every refusal is a sentence', async () => {
  // The codec after the semicolon doesn't matter: the file's name takes only "webm" from the type.
  const write = () => request('voice:stt', WEBM, 'audio/webm;codecs=opus')
  setProviders({ vendor: 'openai', key: '' })
  expect(await write()).toMatchObject({
    success: false,
    error: expect.stringContaining('No speech-to-text API key'),
  })

  setProviders({ vendor: 'openai' })
  const page = new Response('<html>Bad gateway</html>')
  const refusal = Response.json({ error: { message: 'Incorrect API key provided.' } }, { status: 401 })
  // The four answers are used up in this order, one for each request below. The page isn't JSON,
  // so it can't be read; the 401 is explained with the place where the key can be changed.
  serveTranscripts(vendors.openai, ' Hello. ', '', page, refusal)
  expect(await write()).toEqual({ success: true, transcript: 'Hello.' })
  expect(await write()).toEqual({ success: true, transcript: '' })
  const failed = (reason: string) => ({ success: false, error: expect.stringContaining(reason) })
  expect(await write()).toEqual(failed("can't be read"))
  expect(await write()).toEqual(failed('Settings → Providers'))
})
