/*
 * Checks which model is asked when none is named or the wanted one has ended, what stays on this
 * computer, and how much room a conversation gets there. A test sets what a vendor's server
 * offers, asks through an adapter and then compares the answer, or the requests that the server
 * has recorded. Offers are shared and last until the next one, so a test that changes them affects
 * those after it. Adapters are built anew, because a choice of model is remembered within one.
 */
import { vendors } from '../../../../test/outside.ts'
import '../../frame/storage/testing.ts'

import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import type { ProviderVendor } from '../../../contract/index.ts'
import { forUser } from '../../frame/errors/index.ts'
import { providerRegistry } from './index.ts'

type VendorName = ProviderVendor & keyof typeof vendors

const provider = (vendor: VendorName, defaultModel = '') =>
  providerRegistry.buildAdapter({ id: 'x', vendor, defaultModel, baseUrl: vendors[vendor].baseUrl }, 'key')

/**
 * Reads the answer to its end and turns a failure into the words that the user would read, so a
 * test compares either text and others, or error.
 */
async function ask(adapter: ReturnType<typeof provider>, model = '', length = 2, staysLocal = false) {
  const others: string[] = []
  const request = {
    model,
    messages: [{ role: 'user' as const, content: 'Hi' }],
    systemPrompt: 'x'.repeat(length),
    staysLocal,
    // Called only if the model that answers differs from the requested one. With an empty request,
    // that is whichever model answers.
    onOtherModel: (other: string) => others.push(other),
  }
  try {
    let text = ''
    for await (const piece of adapter.chat(request)) text += piece
    return { text, others }
  } catch (error) {
    return { error: forUser(error, '') }
  }
}

/**
 * The models asked to chat, in order and with the refused ones. Requests without messages, such as
 * those for the list, are left out.
 */
const chats = (vendor: VendorName) =>
  vendors[vendor].asked.filter(({ body }) => body?.messages).map(({ body }) => body.model)

const names = Object.keys(vendors).filter(
  name => !['addresses', 'connections', 'stop', 'elevenlabs'].includes(name),
) as VendorName[]

beforeEach(() => {
  for (const name of names) vendors[name].asked.length = 0
})

it.each(names)('a provider of %s answers and takes tools without the name of a model', async name => {
  const adapter = provider(name)
  expect(await ask(adapter)).toMatchObject({ text: `Hello from ${name}.` })
  vendors[name].next({ tool: { name: 'add', input: {} } })
  const tools = [{ name: 'add', description: '', inputSchema: { type: 'object', properties: {} } }]
  if (adapter.selectTool) {
    expect(await adapter.selectTool(tools, 'Add', '')).toMatchObject({ toolName: 'add' })
  }
})

describe('a model that its vendor has no more', () => {
  // Puts a usual model back on the list, since the offer of one test would otherwise last into the
  // next.
  afterEach(() => vendors.groq.offer('whisper-large-v3', 'openai/gpt-oss-120b'))

  it('gives way to the default one, or to the first on the list, which is then asked at once', async () => {
    vendors.groq.offer('whisper-large-v3', 'first', 'chosen')
    const withDefault = provider('groq', 'chosen')
    expect(await ask(withDefault, 'ended')).toEqual({ text: 'Hello from groq.', others: ['chosen'] })
    const without = provider('groq', 'ended too')
    expect(await ask(without, 'ended')).toMatchObject({ others: ['first'] })
    await ask(without, 'ended')
    // The first adapter is refused “ended” and gets its default. The second is refused “ended” and
    // its own default, then takes “first” from the list. Its last question goes straight to
    // “first”, as the choice was kept.
    expect(chats('groq')).toEqual(['ended', 'chosen', 'ended', 'ended too', 'first', 'first'])
  })

  // The usual model stands seventh, and only five from the list are tried. It has to be moved to
  // the front before the list is cut, or “a” would answer.
  it('gives way to a usual one, wherever that stands on a long list', async () => {
    vendors.groq.offer('a', 'b', 'c', 'd', 'e', 'f', 'openai/gpt-oss-120b')
    expect(await ask(provider('groq'), 'ended')).toMatchObject({ others: ['openai/gpt-oss-120b'] })
  })

  // With nothing left to try, the first refusal is what the user reads, not a general message that
  // there is no model.
  it('is named when no other one can take its place', async () => {
    vendors.groq.offer('whisper-large-v3')
    const { error } = await ask(provider('groq'), 'ended')
    expect(error).toMatch(/^Groq \(ended\) is not available: The model `ended` does not exist/)
  })
})

it('says what is missing on this computer', async () => {
  vendors.ollama.offer('nomic-embed-text')
  expect(await ask(provider('ollama'))).toEqual({
    error: 'Ollama has no model that can chat: run “ollama pull llama3.2” in a terminal, then try again.',
  })
  vendors.ollama.offer('llama3.2:latest')
})

describe('a model in the cloud that a server on this computer offers', () => {
  // Nothing in this name tells that it runs in the cloud; only the server's list does.
  const copied = { id: 'my-own', remote: true }
  afterEach(() => vendors.ollama.offer('llama3.2:latest'))

  it('answers only if the user has entered it, and never what must stay here', async () => {
    vendors.ollama.offer('gemma4:cloud', copied, 'llama3.2:latest')
    await ask(provider('ollama'))
    for (const entered of ['gemma4:cloud', 'my-own']) {
      const adapter = provider('ollama', entered)
      await ask(adapter)
      await ask(adapter, entered, 2, true)
      await ask(adapter, entered)
    }
    const here = 'llama3.2:latest'
    // For each entered model, the middle question must stay here and goes to the local one. That
    // choice isn't kept, so the third question reaches the cloud model again.
    expect(chats('ollama')).toEqual([here, 'gemma4:cloud', here, 'gemma4:cloud', 'my-own', here, 'my-own'])
  })

  // The default is in the cloud, but the wanted model was a local one, so the default is passed
  // over and the list decides.
  it('takes the place of none that was chosen here', async () => {
    vendors.ollama.offer('gemma4:cloud', 'llama3.2:latest')
    expect(await ask(provider('ollama', 'gemma4:cloud'), 'removed')).toMatchObject({
      others: ['llama3.2:latest'],
    })
  })

  it('is named where there is no other', async () => {
    vendors.ollama.offer('gemma4:cloud')
    const none =
      'Ollama has no model on this computer, only in the cloud: run “ollama pull llama3.2” in a terminal, then try again.'
    const choice = ' To use gemma4:cloud, enter it as the model in Settings → Providers.'
    expect(await ask(provider('ollama'))).toEqual({ error: none + choice })
    // The hint to enter the cloud model is missing here, since entering it wouldn't help a request
    // that must stay on this computer.
    expect(await ask(provider('ollama', 'gemma4:cloud'), '', 2, true)).toEqual({ error: none })
    expect(chats('ollama')).toEqual([])
  })
})

describe('the room that a model on this computer has for a conversation', () => {
  it('holds the chief’s instructions and the answer', async () => {
    await ask(provider('ollama'), '', 33_000)
    const { options } = vendors.ollama.asked.at(-1)?.body ?? {}
    expect(options).toEqual({ num_predict: 1000, num_ctx: 16_384 })
    await ask(provider('ollama'), '', 70_000)
    expect(vendors.ollama.asked.at(-1)?.body.options.num_ctx).toBe(32_768)
  })

  // Empties the record while reading it, so each call gives only the rooms requested since the
  // last one.
  const rooms = () =>
    vendors.ollama.asked.splice(0).flatMap(({ body }) => (body?.messages ? body.options.num_ctx : []))

  // The room grows from 16,384 to 32,768 with the second question and stays there for the shorter
  // ones. Another size would make Ollama load the model again.
  it('stays as it is for what needs less, as long as Ollama keeps the model loaded', async () => {
    const adapter = provider('ollama')
    const lengths = [33_000, 70_000, 2, 33_000, 2]
    for (const length of lengths) await ask(adapter, '', length)
    // Taken before the clock is replaced. Six minutes on, the model no longer counts as loaded,
    // and the short question gets 16,384 again.
    const later = performance.now() + 6 * 60_000
    const clock = vi.spyOn(performance, 'now').mockImplementation(() => later)
    await ask(adapter)
    clock.mockRestore()
    expect(rooms()).toEqual([16_384, 32_768, 32_768, 32_768, 32_768, 16_384])
  })

  it('is smaller where the computer’s memory doesn’t hold it', async () => {
    vendors.ollama.offer({ id: 'small', capabilities: ['completion', 'thinking'], memory: 20_000 })
    const adapter = provider('ollama', 'small')
    for (const _ of [1, 2])
      expect(await ask(adapter, '', 45_000)).toMatchObject({ text: 'Hello from ollama.' })
    // The first question tries 32,768, fails for lack of memory and makes do with 16,384. The
    // second starts with the size that worked, which makes three requests for two answers.
    expect(rooms()).toEqual([32_768, 16_384, 16_384])
    const { error } = await ask(adapter, '', 70_000)
    expect(error).toMatch(/^There isn’t enough memory for Ollama \(small\)\. Choose a smaller model/)
    // This conversation is too long for 16,384, so no smaller room is tried after the failure.
    expect(rooms()).toEqual([32_768])
    // The user has closed another program.
    vendors.ollama.offer({ id: 'small', capabilities: ['completion', 'thinking'] })
    expect(await ask(adapter, '', 70_000)).toMatchObject({ text: 'Hello from ollama.' })
    vendors.ollama.offer('llama3.2:latest')
  })

  it.each(['ollama', 'lmstudio'] as const)(
    'is too small for them in %s, and the user reads so',
    async name => {
      vendors[name].offer({ id: 'small', context: 4096 })
      const { error } = await ask(provider(name), 'small', 33_000)
      expect(error).toMatch(/\(small\) holds 4,096 tokens, and this needs about 9,930\. Choose a model/)
      // The size is compared before anything is sent, so the server gets no chat request.
      expect(chats(name)).toEqual([])
    },
  )
})

// Only the first request for the list fails. An empty list from a server that is otherwise
// available is fetched once more before it is believed.
it('doesn’t take a busy server on this computer for one without models', async () => {
  vendors.ollama.offer('llama3.2:latest')
  let isBusy = true
  vendors.ollama.on('/api/tags', () => {
    if (!isBusy) return Response.json({ models: [{ name: 'llama3.2:latest' }] })
    isBusy = false
    return new Response('', { status: 503 })
  })
  expect(await ask(provider('ollama'))).toMatchObject({ text: 'Hello from ollama.' })
})

it('doesn’t take a model in the cloud for one on this computer while the server is too busy to list it', async () => {
  const models = [{ name: 'my-own', remote_host: 'https://ollama.com:443' }, { name: 'llama3.2:latest' }]
  // Used up by the first request for the list. If that failure counted as an empty list, “my-own”
  // would pass for a local model and get what must stay here.
  const lists = [new Response('', { status: 503 })]
  vendors.ollama.offer('my-own', 'llama3.2:latest')
  vendors.ollama.on('/api/tags', () => lists.pop() ?? Response.json({ models }))
  await ask(provider('ollama', 'my-own'), '', 2, true)
  expect(chats('ollama')).toEqual(['llama3.2:latest'])
})
