/*
 * Runs the adapters' public methods against scripted vendors, and checks both what the caller
 * hears and what the vendor was asked. A test queues replies with `next`, lets `hear` gather the
 * text of `chat` or its error, and then reads the vendor's `asked` list. The vendors, the three
 * adapters at the top and the environment variables are shared by the whole file, so a reply,
 * limit or offered model that is left behind reaches the tests after it. That is why several tests
 * end by putting things back, and why a test about what an adapter learns usually makes a fresh
 * one.
 */
import { once } from 'node:events'
import { connect } from 'node:net'
import { setTimeout as sleep } from 'node:timers/promises'
import { Worker } from 'node:worker_threads'
import { afterAll, afterEach, describe, expect, it, vi } from 'vitest'
import { vendors } from '../../../../../test/outside.ts'
import type { Reply, Vendor } from '../../../../../test/vendors/index.ts'
import type { ProviderVendor } from '../../../../contract/index.ts'
import { asText, forUser, withoutSecrets } from '../../../frame/errors/index.ts'
import { AnthropicAdapter, OllamaAdapter, OpenAICompatibleAdapter } from './index.ts'
import type { ChatMessage, ChatRequest, ProviderAdapter } from './types.ts'

afterAll(vendors.stop)

/**
 * These three live through the whole file, and keep what they have learned from earlier replies: a
 * search that was paused in one call, for instance, goes on in the next. The order of the tests
 * can therefore matter to them.
 */
const anthropic = new AnthropicAdapter('a', 'key')
const openai = new OpenAICompatibleAdapter('o', 'openai', 'key')
const ollama = new OllamaAdapter('l')
const all = [
  ['anthropic', anthropic, vendors.anthropic],
  ['openai', openai, vendors.openai],
  ['ollama', ollama, vendors.ollama],
] as const

/**
 * Only the three shared adapters have a model here; for other vendors `request` falls back to
 * "any". Ollama's name stands without its tag, though the vendor lists "llama3.2:latest", so the
 * tests also rely on the short form being found.
 */
const MODELS: Readonly<Partial<Record<ProviderVendor, string>>> = {
  anthropic: 'claude-sonnet-4-6',
  openai: 'gpt-4o',
  ollama: 'llama3.2',
}

type Asked = Partial<ChatRequest>

/**
 * `more` is spread last, so that a test can replace the model or the messages, and not only add to
 * them. A key given as undefined would replace them too, so leave it out instead.
 */
const request = (adapter: ProviderAdapter, more: Asked = {}): ChatRequest => ({
  model: MODELS[adapter.vendor] ?? 'any',
  messages: [{ role: 'user', content: 'Hi' }],
  ...more,
})

/** What arrives of an answer, and how it fails. */
async function hear(adapter: ProviderAdapter, asked: Asked = {}, signal?: AbortSignal) {
  // Declared outside the `try`, so that the pieces which came before a failure are still there to
  // be returned with the error.
  const texts: string[] = []
  try {
    for await (const text of adapter.chat(request(adapter, asked), signal)) texts.push(text)
  } catch (error) {
    return { text: texts.join(''), error: error as Error }
  }
  // The key `error` is left out rather than set to undefined. A test that expects exactly `{ text
  // }` thus also says that nothing failed, and one that asks for the property `error` can't pass
  // on an answer that went well.
  return { text: texts.join('') }
}

/**
 * In UTF-8, "ö" and "ß" take two bytes, "€" and the curly quotes three and the fox four, so a cut
 * after each byte splits them, and the decoder must hold the first part until the rest is there.
 * The line break and the "data: [DONE]" belong to the text: neither may end a line or the stream.
 */
const TEXT = 'Größe: 5 €\n“naïve” 🦊 and data: [DONE]'

// Each test in this block runs three times, once for each adapter, on the same instance as the
// tests before it. What it expects must hold for the three of them alike.
describe.each(all)('%s', (_name, adapter, vendor) => {
  it.each([1, 2, 3, 7, 1000])('understands an answer cut every %i bytes', async cut => {
    vendor.next({ text: TEXT, cut })
    expect(await hear(adapter)).toEqual({ text: TEXT })
  })

  // "in the middle" comes from the failure for a stream that stops while the answer is still open.
  // A connection that breaks before the first word may be reported in other words, so there any
  // message will do, as long as there is one.
  it.each<[string, Reply, RegExp]>([
    ['refuses the key', { status: 401, text: 'Bad key.' }, /401|Bad key/],
    ['has had enough', { status: 429 }, /429/],
    ['is broken', { status: 500 }, /500/],
    ['just ends its answer half-way', { text: 'Half of', ending: 'end' }, /in the middle/],
    ['breaks the connection half-way', { text: 'Half of', ending: 'break' }, /in the middle/],
    ['breaks the connection at once', { text: '', ending: 'break' }, /./],
  ])('fails, asked once, when the vendor %s', async (_case, reply, message) => {
    // `asked` goes on growing from test to test, so what counts is the difference and not the
    // length.
    const before = vendor.asked.length
    vendor.next(reply)
    const { text, error } = await hear(adapter)
    // With an `ending`, the reply's text is the start of an answer and is heard before the
    // failure, such as "Half of". Without one, the text explains a refusal, and must not come out
    // as if it were an answer.
    expect(text).toBe(reply.ending ? reply.text : '')
    expect(error?.message).toMatch(message)
    expect(forUser(error, 'chat')).toMatch(/^(Anthropic|OpenAI|Ollama|127).*\.$/)
    // A second try, by the adapter or by a library beneath it, would show here as `before + 2`.
    expect(vendor.asked).toHaveLength(before + 1)
  })

  it('says whether there is a model', async () => {
    const { [adapter.vendor]: model = '' } = MODELS
    expect(await adapter.hasModel(model)).toBe(true)
    // One letter more makes a name such as "gpt-4oo", which begins with a known name but isn't
    // one. A comparison of beginnings alone would let it pass.
    expect(await adapter.hasModel(`${model}o`)).toBe(false)
  })

  it('tells when an answer has grown as long as it may', async () => {
    const limits: number[] = []
    const asked = { maxTokens: 300, onCutOff: (limit: number) => limits.push(limit) }
    // Two replies for two calls: the first ends by itself and must report nothing, the second is
    // cut off and must report 300, the limit that was asked for. The check between the calls keeps
    // the two apart.
    vendor.next('Whole.', { text: 'Half of', cutOff: true })
    await hear(adapter, asked)
    expect(limits).toEqual([])
    expect(await hear(adapter, asked)).toEqual({ text: 'Half of' })
    expect(limits).toEqual([300])
  })

  it('tells an answer that was declined on the way, and fails without any', async () => {
    const early: string[] = []
    const onCutOff = (_limit: number, why: string) => early.push(why)
    // Ollama gets the plain cut-off here, the others a refusal, which is why the message below may
    // speak of either. With some text, the answer counts and `onCutOff` tells why it is short.
    // Without any, the call fails instead and `onCutOff` stays silent, so `early` holds one entry
    // after two calls.
    const declined = _name === 'ollama' ? true : 'refused'
    vendor.next({ text: 'Half of', cutOff: declined }, { cutOff: declined })
    expect(await hear(adapter, { onCutOff })).toEqual({ text: 'Half of' })
    const { error } = await hear(adapter, { onCutOff })
    expect(forUser(error, '')).toMatch(/\(.*\) (declined to answer this|used up its limit)/)
    expect(early).toHaveLength(1)
  })

  describe('that falls silent', () => {
    afterEach(() => {
      // The limit is read from the environment when a stream begins. Left in place, 1.5 seconds
      // would hold for later tests as well, instead of the usual five minutes.
      delete process.env.DUVEVOV_MODEL_SILENCE_MS
    })

    // The empty text stands for silence before the first word, the other for silence after it.
    // What was heard until then has to survive the failure. The limit of 1500 ms is told as 1500 /
    // 1000 = 1.5 seconds.
    it.each(['', 'Well, '])('fails after "%s"', async text => {
      process.env.DUVEVOV_MODEL_SILENCE_MS = '1500'
      vendor.next({ text, ending: 'silence' })
      const heard = await hear(adapter)
      expect(heard.text).toBe(text)
      expect(heard.error?.message).toMatch(/sent nothing for 1.5 seconds|did not answer within/)
    })

    it('is not taken for a slow one, nor for a slow reader', async () => {
      process.env.DUVEVOV_MODEL_SILENCE_MS = '1500'
      vendor.next({ text: ['a', 'b', 'c', 'd'], rate: 2 })
      let text = ''
      for await (const piece of adapter.chat(request(adapter))) {
        // Sleeps once, after the first piece, for 2000 ms, which is longer than the limit of 1500
        // ms. While the reader holds a piece, `waiting` is false in `streamAnswer`, so the timer
        // that fires at 1500 ms only starts itself again. Without that distinction the vendor
        // would be blamed for the reader's pause.
        if (!text) await sleep(2000)
        text += piece
      }
      expect(text).toBe('abcd')
    })
  })

  it.each([
    ['while text flows', { text: 'word '.repeat(5000), rate: 1000 }],
    ['while the vendor thinks', { text: 'Well, ', ending: 'silence' }],
    ['before the answer begins', { ending: 'silence' }],
  ] as const)('stops the vendor when cancelled %s', async (_case, reply) => {
    vendor.next(reply)
    const user = new AbortController()
    const before = vendor.asked.length
    // Not awaited yet, since the request has to be cancelled while it runs. `hear` turns a failure
    // into a result, so the promise can't reject unnoticed in the meantime.
    const heard = hear(adapter, {}, user.signal)
    // The abort must meet a request that the vendor has already received; cancelled sooner, the
    // call could end without asking it. The 100 ms after this give the answer time to begin in the
    // cases where it does.
    await expect.poll(() => vendor.asked.length, { interval: 5 }).toBeGreaterThan(before)
    await sleep(100)
    user.abort()
    // `abort()` without a reason makes an error of the name "AbortError". It has to come through
    // unchanged, so that a caller can tell its own cancelling from a failure of the vendor.
    expect((await heard).error?.name).toBe('AbortError')
    // That the reader has stopped isn't enough: the vendor itself must see the connection go, or
    // it would keep on writing. It learns of this a little later, hence the polling.
    await expect.poll(() => vendor.asked.at(-1)?.leftAt, { interval: 5 }).toBeDefined()
  })

  it('stops the vendor when its reader leaves', async () => {
    vendor.next({ text: 'word '.repeat(5000), rate: 1000 })
    // Leaving the loop makes the language call `return` on the generator, which runs its `finally`
    // block. There the request is aborted, though nobody has used a signal.
    for await (const _ of adapter.chat(request(adapter))) break
    await expect.poll(() => vendor.asked.at(-1)?.leftAt, { interval: 5 }).toBeDefined()
  })

  it('leaves no timer and no connection of its own behind', async () => {
    const user = new AbortController()
    const before = timers()
    // Fifty rounds of twenty make 1000 calls under one signal, so a listener, timer or socket that
    // is left behind by each would add up. In a round, n = 0, 4, 8, 12 and 16 break off, and the
    // other fifteen end well. With twenty at once, two pools need at most forty connections.
    for (let round = 0; round < 50; round++) {
      vendor.next(
        ...Array.from({ length: 20 }, (_, n) => (n % 4 ? 'ok' : ({ text: 'o', ending: 'break' } as const))),
      )
      await Promise.all(Array.from({ length: 20 }, () => hear(adapter, {}, user.signal)))
    }
    expect(timers()).toBeLessThanOrEqual(before)
    // The unhurried requests to servers of the user's own have a pool of connections apart from that of `fetch`.
    expect(await vendors.connections()).toBeLessThanOrEqual(40)
  })
})

// In both bodies the closing record has no line break after it. Splitting at the breaks leaves
// `{"done":true}` or `data: [DONE]` as the unfinished rest, which is handed to the vendor's
// `Answer` only when the body ends. Were it dropped, the answer would stay open and count as
// broken off.
it.each([
  [
    'Ollama',
    new OllamaAdapter('x', vendors.elevenlabs.baseUrl),
    '{"message":{"content":"Yes."}}\n{"done":true}',
  ],
  [
    'another server',
    new OpenAICompatibleAdapter('x', 'custom', 'key', vendors.elevenlabs.baseUrl),
    'data: {"choices":[{"delta":{"content":"Yes."}}]}\n\ndata: [DONE]',
  ],
])('takes an answer for complete when %s leaves out the last line break', async (_name, adapter, body) => {
  vendors.elevenlabs.on('/api/show', () => Response.json({}))
  // One server plays both parts, so it gets the chat path of either. The reply is made anew in the
  // function, since the body of a `Response` can be read only once.
  for (const path of ['/api/chat', '/chat/completions']) vendors.elevenlabs.on(path, () => new Response(body))
  expect(await hear(adapter)).toEqual({ text: 'Yes.' })
})

// For "gpt-6-luna" the limit goes by another field, and 5000 is added for its thoughts: 300 + 5000
// = 5300. For "gpt-4o" the 300 is sent as it is.
it.each([
  ['gpt-4o', { max_tokens: 300 }],
  ['gpt-6-luna', { max_completion_tokens: 5300 }],
])('limits the answer of %s as it alone accepts, with room for its thoughts', async (model, limit) => {
  await hear(openai, { model, maxTokens: 300 })
  // Takes out the fields that don't matter here, so that the comparison of the rest is exact: a
  // second limit beside the right one would fail the test.
  const { messages, stream_options: _, ...asked } = vendors.openai.asked.at(-1)?.body ?? {}
  expect(asked).toEqual({ model, ...limit, stream: true })
})

describe('what a server refuses of a request', () => {
  // `splice(0)` empties the list in place and returns what was in it, so each call gives the
  // requests since the last one. Called without using its result, it just clears away what earlier
  // tests have sent.
  const bodies = (vendor: Vendor) => vendor.asked.splice(0).map(({ body }) => body)
  afterAll(() => vendors.openai.limit({}))

  it('is left out from then on: the stream', async () => {
    vendors.openai.limit({ isUnproved: true })
    bodies(vendors.openai)
    const onUsage = vi.fn()
    vendors.openai.next({ text: TEXT, usage: { input: 12, output: 34 } }, { text: 'Half', cutOff: true })
    const [fresh, model] = [new OpenAICompatibleAdapter('x', 'openai', 'k'), 'gpt-6-luna']
    expect(await hear(fresh, { model, onUsage })).toEqual({ text: TEXT })
    expect(onUsage).toHaveBeenCalledExactlyOnceWith({ inputTokens: 12, outputTokens: 34 })
    const onCutOff = vi.fn()
    expect(await hear(fresh, { model, onCutOff })).toEqual({ text: 'Half' })
    expect(onCutOff).toHaveBeenCalledOnce()
    // Two answers took three requests. The first is refused for its stream and asked again without
    // one; the second leaves the stream out at once, because the adapter has remembered. Text,
    // usage and the cut-off must be told all the same.
    expect(bodies(vendors.openai).map(({ stream }) => stream)).toEqual([true, false, false])
  })

  it('is put otherwise: the limit of an answer', async () => {
    vendors.custom.offer('gpt-6-luna')
    bodies(vendors.custom)
    const azure = new OpenAICompatibleAdapter('x', 'custom', 'k', vendors.custom.baseUrl)
    for (const _ of [1, 2])
      expect(await hear(azure, { model: 'gpt-6-luna', maxTokens: 700 })).toHaveProperty(
        'text',
        'Hello from custom.',
      )
    // A negative number marks the field `max_completion_tokens`, so one list shows both the size
    // and the field. The first request sends 700 as `max_tokens` and is refused; the next sends
    // 700 + 5000 = 5700 in the other field, and so does the second call from its start.
    const limits = bodies(vendors.custom).map(body => body.max_tokens ?? -body.max_completion_tokens)
    expect(limits).toEqual([700, -5700, -5700])
    // Several can be refused at once.
    const fresh = new OpenAICompatibleAdapter('x', 'custom', 'k', vendors.custom.baseUrl)
    // The three start before the adapter has learned anything, so one may be refused after another
    // has already changed what the adapter knows. Each must still ask again in the new way, and
    // not take the refusal for final.
    const answers = await Promise.all([1, 2, 3].map(() => hear(fresh, { model: 'gpt-6-luna' })))
    expect(answers).toEqual(Array(3).fill({ text: 'Hello from custom.' }))
    // Later tests ask this vendor for "custom-small", so its usual models have to be on offer
    // again.
    vendors.custom.offer('custom-small', 'custom-large')
  })

  it('is left out from then on: room for thoughts that the plan counts as used', async () => {
    vendors.groq.limit({ tokens: 6000, minuteMs: 1 })
    vendors.groq.always({ thinking: 'Hm.', text: 'Yes.' })
    bodies(vendors.groq)
    const groq = new OpenAICompatibleAdapter('x', 'groq', 'k')
    const asked = { model: 'openai/gpt-oss-120b', maxTokens: 2800 }
    for (const _ of [1, 2, 3]) expect(await hear(groq, asked)).toEqual({ text: 'Yes.' })
    // Three calls make four requests. The first asks for 2800 and shows that the model thinks, so
    // the second asks for 2800 + 5000 = 7800. That is over the plan's 6000, and the adapter goes
    // back to 2800. The third starts with 2800, since the plan won't have changed.
    expect(bodies(vendors.groq).map(({ max_tokens }) => max_tokens)).toEqual([2800, 7800, 2800, 2800])
    const systemPrompt = 'word '.repeat(5000)
    expect((await hear(groq, { ...asked, systemPrompt })).error).toMatchObject({ fault: 'length' })
    // With so long a prompt, even 2800 is too much. No extra room is left to give up, so one
    // request is enough to call the text too long.
    expect(bodies(vendors.groq)).toHaveLength(1)
    vendors.groq.limit({})
  })

  it('is left out once: room for thoughts that a server doesn’t have beside a long text', async () => {
    vendors.custom.offer({ id: 'served', context: 8192 })
    const server = new OpenAICompatibleAdapter('x', 'custom', 'k', vendors.custom.baseUrl)
    const [short, yes] = [
      { model: 'served', maxTokens: 700 },
      { thinking: 'Hm.', text: 'Yes.' },
    ]
    // Set from within a reply, while the long question is still being answered, and awaited only
    // after the loop.
    let beside: ReturnType<typeof hear> | undefined
    const meanwhile = () => {
      beside = hear(server, short)
      // `until` keeps the long answer back until the short question beside it has been answered.
      // The two therefore overlap, and the short one is asked while the long one goes without its
      // extra room.
      return { ...yes, until: beside }
    }
    vendors.custom.next(yes, meanwhile, yes)
    bodies(vendors.custom)
    for (const systemPrompt of ['', 'word '.repeat(4000)])
      expect(await hear(server, { ...short, systemPrompt })).toEqual({ text: 'Yes.' })
    expect(await beside).toEqual({ text: 'Yes.' })
    // The first question asks for 700 and shows thoughts. The long one asks for 5700, which
    // doesn't fit beside 4000 words in 8192, and then for 700. The short one beside it asks for
    // 5700 again: what didn't fit one long text must not be remembered for the server as a whole.
    expect(bodies(vendors.custom).map(({ max_tokens }) => max_tokens)).toEqual([700, 5700, 700, 5700])
    vendors.custom.offer('custom-small', 'custom-large')
  })

  it('has it again after a text that was too long for the plan either way, or took it from the answer', async () => {
    const { openai: vendor } = vendors
    const adapter = new OpenAICompatibleAdapter('x', 'openai', 'k')
    const asked = { model: 'gpt-6-luna', maxTokens: 100 }
    const answer = { thinking: 'hm '.repeat(300), text: 'Yes.' }
    vendor.limit({ tokens: 30_000, minuteMs: 1 })
    // The 40,000 words are over the plan however little room is asked for, so no reply is queued
    // for them. The 22,000 get an answer without the extra room, but then the thoughts use up the
    // limit of 100, and that call fails as well. After either, a short question must get the room
    // back, or its thoughts would leave no answer.
    for (const words of [40_000, 22_000]) {
      vendor.next(...(words < 30_000 ? [answer] : []))
      expect(await hear(adapter, { ...asked, systemPrompt: 'word '.repeat(words) })).toHaveProperty('error')
      vendor.next(answer)
      expect(await hear(adapter, asked)).toEqual({ text: 'Yes.' })
    }
    vendor.limit({})
  })
})

it('shortens nothing for a vendor that is only busy, whatever it calls that', async () => {
  const hasShorter = vi.fn(() => true)
  const openai = new OpenAICompatibleAdapter('x', 'openai', 'k')
  // The message speaks of tokens, as one about a text that is too long would, but it asks for
  // patience. Taken for a matter of length, it would make the caller cut its conversation for
  // nothing. Status 400 is the hardest case, since it doesn't suggest a busy vendor.
  const message = 'Too many tokens, please wait before trying again.'
  for (const status of [429, 400, 503]) {
    vendors.openai.next({ status, text: message })
    const { error } = await hear(openai, { model: 'gpt-6-luna', hasShorter })
    expect(error).toMatchObject({ fault: 'busy' })
    expect(hasShorter).not.toHaveBeenCalled()
  }

  // Some say so only in their stream.
  const gateway = new OpenAICompatibleAdapter('x', 'custom', 'k', vendors.elevenlabs.baseUrl)
  // Here the HTTP status is a success, and the failure stands in the event. The code may be
  // missing altogether, in which case the message alone has to tell that the vendor is busy.
  for (const code of [429, 400, 503, undefined]) {
    const told = `data: ${JSON.stringify({ error: { code, message } })}\n\n`
    vendors.elevenlabs.on('/chat/completions', () => new Response(told))
    expect((await hear(gateway)).error).toMatchObject({ fault: 'busy' })
  }
})

it('shortens nothing for what a model has written into a call that its vendor refuses', async () => {
  const hasShorter = vi.fn(() => true)
  const groq = new OpenAICompatibleAdapter('x', 'groq', 'k')
  // The model's own words mention a context window and an API key, just as a vendor's complaint
  // about length or about a key might. They must not decide what kind of failure it is.
  const tool = { name: 'add', input: { text: 'The "context window" is 8 GB. Use your API key.' } }
  vendors.groq.next({ thinking: 'Hm.', text: 'Yes.' }, { tool })
  await hear(groq, { model: 'openai/gpt-oss-120b' })
  const { text } = await hear(groq, { model: 'openai/gpt-oss-120b', hasShorter, readsCalls: true })
  expect(text).toContain(JSON.stringify(tool.input))
  expect(hasShorter).not.toHaveBeenCalled()

  // The refusal quotes what the model wrote in `failed_generation`, beside the vendor's own
  // message. Only the latter may be judged, so the fault is "other", and not one of length or of
  // the key.
  const error = {
    message: 'Tool choice is required, but model did not call a tool',
    failed_generation: tool.input.text,
  }
  vendors.groq.on('/chat/completions', () => Response.json({ error }, { status: 400 }))
  await expect(groq.selectTool([], 'Add', 'openai/gpt-oss-120b')).rejects.toMatchObject({ fault: 'other' })
})

it('counts a model that is loaded with too little room as too small, also once its stream has begun', async () => {
  vendors.lmstudio.offer({ id: 'qwen3-8b', context: 4096, onDemand: true })
  const lmStudio = new OpenAICompatibleAdapter('x', 'lmstudio', null)
  const asked = { model: 'qwen3-8b', systemPrompt: 'word '.repeat(5000) }
  // The labels name the state in which each round finds the model: not yet loaded, then loaded.
  // The vendor can report the lack of room differently in the two, but the caller must see the
  // same fault.
  for (const _ of ['on demand', 'loaded']) {
    expect((await hear(lmStudio, asked)).error).toMatchObject({ fault: 'length' })
  }
  // A short question still fits, so the failure belongs to the long text and must not be held
  // against the model.
  expect(await hear(lmStudio, { model: 'qwen3-8b' })).toEqual({ text: 'Hello from lmstudio.' })
  vendors.lmstudio.offer('qwen3-8b')
})

it.each(all)('%s is sent no half of a sign', async (_name, adapter: ProviderAdapter) => {
  // The emoji takes two units in a JavaScript string, and the slice leaves the first alone, which
  // is no valid sign. The message also holds the escape for it as six plain characters, a
  // backslash among them. That is ordinary text, and mustn't be mistaken for the half sign when
  // the request is written as JSON.
  const cut = 'Party 🎉'.slice(0, -1)
  const messages = [{ role: 'user', content: `${cut} \\ud83c` }] as const
  expect(await hear(adapter, { systemPrompt: cut, messages })).toEqual({ text: `Hello from ${_name}.` })
  const tools = [{ name: 'add', description: cut, inputSchema: { type: 'object', properties: {} } }]
  await adapter.selectTool?.(tools, cut, MODELS[adapter.vendor] ?? '')
})

it.each(['perplexity', 'lmstudio', 'custom', 'ollama'] as const)(
  '%s answers though one side has said two things in a row',
  async vendor => {
    const { baseUrl, asked } = vendors[vendor]
    const adapter = vendor === 'ollama' ? ollama : new OpenAICompatibleAdapter('x', vendor, 'k', baseUrl)
    const model = { perplexity: 'sonar', lmstudio: 'qwen3-8b', custom: 'custom-small', ollama: 'llama3.2' }
    // The third line has two spaces after its colon, and the slice begins behind the first, so its
    // content is a single space. Once this blank message is left out, two of the assistant's stand
    // side by side and are joined by an empty line. `slice(2)` below skips the system prompt and
    // the first "Hi".
    const messages = [
      'user: Hi',
      'assistant: Shall I?',
      'user:  ',
      'assistant: Declined.',
      'user: Thanks',
    ].map(line => ({ role: line.split(':')[0], content: line.slice(line.indexOf(' ') + 1) }) as ChatMessage)
    expect(await hear(adapter, { model: model[vendor], systemPrompt: 'Be kind.', messages })).toEqual({
      text: `Hello from ${vendor}.`,
    })
    expect(asked.at(-1)?.body.messages.slice(2)).toEqual([
      { role: 'assistant', content: 'Shall I?\n\nDeclined.' },
      { role: 'user', content: 'Thanks' },
    ])
  },
)

it.each([
  ['deepseek', 'deepseek-flash', 'insufficient_system_resource'],
  ['mistral', 'mistral-large-latest', 'error'],
] as const)('takes no half answer of %s for a whole one', async (vendor, model, finish) => {
  const adapter = new OpenAICompatibleAdapter('x', vendor, 'k')
  // The first reply is for the chat, the second for the choice of a tool. Both end with a reason
  // that means a failure on the vendor's side, so the text that came before it must not pass for a
  // finished answer.
  vendors[vendor].next({ text: 'Dear Ann, the price is', finish }, { finish })
  expect((await hear(adapter, { model })).error).toMatchObject({ refusal: { status: expect.any(Number) } })
  await expect(adapter.selectTool([], 'Add', model)).rejects.toThrow()
})

it('reads a key when it is needed, since the keychain can be locked until then', async () => {
  let key: string | null = null
  // The key is given as a function and not as a value. The same adapter first fails for want of a
  // key and then works, without having been made anew, which holds only if the function is called
  // for each request.
  const locked = new OpenAICompatibleAdapter('x', 'openai', () => key)
  expect((await hear(locked)).error?.message).toMatch(/^No API key/)
  key = 'open'
  expect(await hear(locked)).toEqual({ text: 'Hello from openai.' })
})

it('sends the key of a server on this computer, too, once the keychain is open', async () => {
  let key: string | null = null
  const locked = new OpenAICompatibleAdapter('x', 'custom', () => key, vendors.custom.baseUrl)
  const sent = async () => {
    await hear(locked)
    return vendors.custom.asked.at(-1)?.headers.authorization
  }
  expect(await sent()).not.toContain('open')
  key = 'open'
  expect(await sent()).toBe('Bearer open')
})

it('sends a key only to its provider’s own address, and no headers of other programs', async () => {
  // These variables can add headers to the requests of the vendors' client libraries. If they took
  // effect, another program's authorization would be sent along with, or instead of, the user's
  // key.
  process.env.OPENAI_CUSTOM_HEADERS = process.env.ANTHROPIC_CUSTOM_HEADERS = 'authorization: Bearer theirs'
  const before = vendors.openai.asked.length
  const { error } = await hear(new OpenAICompatibleAdapter('x', 'custom', 'key'))
  expect(error?.message).toMatch(/has no base address/)
  // Without an address of its own, a custom server must not fall back to OpenAI's, which would
  // hand it a key that was meant for someone else.
  expect(vendors.openai.asked).toHaveLength(before)

  await hear(new OpenAICompatibleAdapter('x', 'openai', 'mine'))
  await hear(new AnthropicAdapter('x', 'mine'))
  for (const { asked } of [vendors.openai, vendors.anthropic]) {
    // The pattern demands two things at once: "theirs" stands nowhere in the headers, and "mine"
    // does somewhere.
    expect(JSON.stringify(asked.at(-1)?.headers)).toMatch(/^(?!.*theirs).*mine/)
  }
  delete process.env.OPENAI_CUSTOM_HEADERS
  delete process.env.ANTHROPIC_CUSTOM_HEADERS
})

it.each([
  ['openai', 'gpt-4o', { inputTokens: 12, outputTokens: 34 }],
  ['deepseek', 'deepseek-flash', { inputTokens: 12, outputTokens: 34 }],
  ['google', 'gemini-3.8-flash', null],
  ['mistral', 'mistral-large-latest', { inputTokens: 12, outputTokens: 34 }],
] as const)(
  '%s is asked what its answer used, unless it refuses the question',
  async (vendor, model, used) => {
    const adapter = new OpenAICompatibleAdapter('x', vendor, 'k', vendors[vendor].baseUrl)
    const onUsage = vi.fn()
    for (let n = 1; n <= 2; n++) {
      vendors[vendor].next({ text: 'Yes.', usage: { input: 12, output: 34 } })
      expect(await hear(adapter, { onUsage, model })).toEqual({ text: 'Yes.' })
      // After n answers there must be exactly n calls, so usage is told once for each answer and
      // not for each request. Google refuses the question, and its caller hears null, which says
      // that the usage is unknown rather than zero.
      expect(onUsage.mock.calls).toEqual(Array(n).fill([used]))
    }
  },
)

/**
 * Node lists one "Timeout" for each timer that is still running. The tests above can use this
 * constant because they run only after the whole file has been read.
 */
const timers = () => process.getActiveResourcesInfo().filter(name => name === 'Timeout').length

describe('thinking', () => {
  const thoughts: [string, boolean][] = []
  const onThinking = (text: string, done: boolean) => void thoughts.push([text, done])
  afterEach(() => {
    // Emptied in place, because `onThinking` holds on to this very array.
    thoughts.length = 0
  })

  it('streams apart from the answer, and the usage follows', async () => {
    const usage: unknown[] = []
    const used = { input: 12, cached: 10, output: 34 }
    vendors.anthropic.next({ thinking: 'Hm, so', text: 'Yes.', usage: used })
    const asked = { onThinking, maxTokens: 1200, onUsage: (used: unknown) => usage.push(used) }
    expect(await hear(anthropic, asked)).toEqual({ text: 'Yes.' })
    // The end of the thoughts comes as an empty text with `true`, once, so a listener can close
    // its display without waiting for the answer to end.
    expect(thoughts).toEqual([
      ['Hm,', false],
      [' so', false],
      ['', true],
    ])
    // Of the 12 tokens put in, 10 came from the cache. They are told as 12, so the cached part is
    // neither added once more nor taken away.
    expect(usage).toEqual([{ inputTokens: 12, outputTokens: 34 }])
    const { max_tokens, thinking } = vendors.anthropic.asked.at(-1)?.body ?? {}
    expect({ max_tokens, thinking }).toEqual({
      max_tokens: 6000,
      thinking: { type: 'enabled', budget_tokens: 5000 },
    })
  })

  const magistral = 'magistral-medium-latest'
  // The vendors send the same thoughts in different shapes, and the caller must not notice. In the
  // cases with tags, the tag itself is split between pieces, such as "<thi" and "nk>H", and the
  // line breaks around it belong neither to the thoughts nor to the answer.
  it.each<[string, ProviderAdapter, Vendor, Reply, string?]>([
    ['newer models', anthropic, vendors.anthropic, { thinking: 'Hm.', text: 'Yes.' }, 'claude-opus-4-8'],
    ['a local server', ollama, vendors.ollama, { thinking: 'Hm.', text: 'Yes.' }],
    ['tags', ollama, vendors.ollama, { text: '\n<think>Hm.</think>\n\nYes.', cut: 1 }],
    ['tags in few pieces', ollama, vendors.ollama, { text: ['<thi', 'nk>H', 'm.</thi', 'nk>\n', ' Yes.'] }],
    [
      'a field',
      new OpenAICompatibleAdapter('x', 'deepseek', 'k'),
      vendors.deepseek,
      { thinking: 'Hm.', text: 'Yes.' },
      'deepseek-flash',
    ],
    [
      'parts',
      new OpenAICompatibleAdapter('x', 'mistral', 'k'),
      vendors.mistral,
      { thinking: 'Hm.', text: 'Yes.' },
      magistral,
    ],
  ])('is told from the answer, as sent by %s', async (_case, adapter, vendor, reply, model) => {
    vendor.next(reply)
    // The model is spread in only where the case names one. Passed on as undefined, it would
    // replace the default that `request` has chosen.
    expect(await hear(adapter, { onThinking, ...(model && { model }) })).toEqual({ text: 'Yes.' })
    expect(thoughts.map(([text]) => text).join('')).toBe('Hm.')
    expect(thoughts.filter(([, done]) => done)).toHaveLength(1)
  })

  // This model closes its stream by repeating thoughts, text and call in full. If the repetition
  // were taken for new pieces, "Yes." would be heard twice. The call is expected once, behind the
  // text on a line of its own.
  it('comes once, and so does the answer, where the stream ends with all of it once more', async () => {
    vendors.custom.offer('MiniMax-M2')
    const adapter = new OpenAICompatibleAdapter('x', 'custom', 'k', vendors.custom.baseUrl)
    vendors.custom.next({ thinking: 'Hm.', text: 'Yes.', tool: { name: 'add', input: {} } })
    const { text } = await hear(adapter, { onThinking, model: 'MiniMax-M2', readsCalls: true })
    expect(text).toMatch(/^Yes\.\n<tool_call id="[^"]+">{"name":"add","arguments":{}}<\/tool_call>$/)
    expect(thoughts).toEqual([
      ['Hm.', false],
      ['', true],
    ])
    vendors.custom.offer('custom-small', 'custom-large')
  })

  it('is not seen in an answer that only speaks of it, or begins like a tag', async () => {
    // The first text names the tag in mid-sentence. The second might still become a tag and can't
    // be decided until the stream ends, so what was held back has to be given out then. The third
    // starts with a space, which has to be kept.
    const texts = ['The tag <think> opens it.', '<thin', ' <b>Yes</b>']
    vendors.ollama.next(...texts)
    for (const text of texts) expect(await hear(ollama)).toEqual({ text })
  })

  it.each([
    ['nobody listens', { maxTokens: 1200, model: 'claude-opus-4-6' }],
    ['the model has none', { maxTokens: 1200, onThinking, model: 'claude-haiku-4-5-20251001' }],
  ])('is not asked for when %s', async (_case, more) => {
    await hear(anthropic, more)
    // The whole body is compared, so neither a field for thinking nor a raised limit may slip in:
    // `max_tokens` remains the 1200 that was asked for.
    expect(vendors.anthropic.asked.at(-1)?.body).toEqual({
      model: more.model,
      max_tokens: 1200,
      messages: [{ role: 'user', content: 'Hi' }],
      stream: true,
    })
  })

  it('gets room of its own once it has left none for the answer', async () => {
    const together = new OpenAICompatibleAdapter('x', 'together', 'k')
    const { asked, always } = vendors.together
    const model = 'openai/gpt-oss-20b'
    const tools = [{ name: 'add', description: '', inputSchema: { type: 'object' } }]
    // Gives each limit once for the requests since the last call, and empties the list. It shows
    // which sizes were tried and not how often, so two requests of the same size look like one.
    const limits = () => [...new Set(asked.splice(0).map(({ body }) => body.max_tokens))]
    const long = 'hm '.repeat(4500)
    limits()

    always({ thinking: long, text: 'Yes.', tool: { name: 'add', input: { n: 1 } } })
    expect(await together.selectTool(tools, 'Add one', model)).toEqual({
      toolName: 'add',
      toolInput: { n: 1 },
    })
    // The thoughts are 4500 words long and use up the first limit of 4000, so the adapter asks
    // again with 4000 + 5000 = 9000. It remembers this for the model: the chat below begins at
    // once with 1200 + 5000 = 6200.
    expect(limits()).toEqual([4000, 9000])
    always({ thinking: long, text: 'Yes.' })
    expect(await hear(together, { model, maxTokens: 1200 })).toEqual({ text: 'Yes.' })
    expect(limits()).toEqual([6200])

    const fresh = new OpenAICompatibleAdapter('x', 'together', 'k')
    expect(await hear(fresh, { model, maxTokens: 1000 })).toEqual({ text: 'Yes.' })
    expect(limits()).toEqual([1000, 6000])
    // Twice as many thoughts fill even the larger limit. Then the call has to fail with a reason,
    // and must not go on raising the limit.
    always({ thinking: long.repeat(2), text: 'Yes.' })
    expect((await hear(fresh, { model, maxTokens: 1000 })).error?.message).toMatch(
      /before it wrote an answer/,
    )
    expect(limits()).toEqual([6000])

    always('Yes.')
    const plain = new OpenAICompatibleAdapter('x', 'together', 'k')
    // A model that shows no thoughts keeps the plain limit, in the second call as well.
    for (const _ of [1, 2]) await hear(plain, { model, maxTokens: 1000 })
    expect(limits()).toEqual([1000])
  })

  it.each<[string, ProviderAdapter, Vendor, string]>([
    ['Google', new OpenAICompatibleAdapter('x', 'google', 'k'), vendors.google, 'gemini-3.8-flash'],
    ['DeepSeek', new OpenAICompatibleAdapter('x', 'deepseek', 'k'), vendors.deepseek, 'deepseek-v4-pro'],
    ['xAI', new OpenAICompatibleAdapter('x', 'xai', 'k'), vendors.xai, 'grok-4.3'],
    ['Anthropic', anthropic, vendors.anthropic, 'claude-sonnet-5'],
  ])('leaves room for all of the first answer from %s, too', async (_name, adapter, vendor, model) => {
    const text = 'word '.repeat(700).trim()
    // Thoughts and text together are far longer than the 1000 asked for. The text must come whole
    // even though these adapters haven't yet seen the model think, so the room can't depend on an
    // earlier answer.
    vendor.next({ thinking: 'hm '.repeat(1500), text })
    expect(await hear(adapter, { model, maxTokens: 1000 })).toEqual({ text })
    if (adapter !== anthropic) return
    vendor.next({ thinking: 'hm '.repeat(1500), text, search: 'done' })
    const tools = [{ type: 'web_search_20250305', name: 'web_search' }]
    expect(await hear(adapter, { model, tools })).toEqual({ text })
  })

  it('is switched off for a model on this computer that thinks until no room is left, or gives nothing else', async () => {
    vendors.ollama.offer({ id: 'qwen3:4b', capabilities: ['completion', 'thinking'] }, 'llama3.2:latest')
    const model = 'qwen3:4b'
    // Four replies for two questions. The first thinks until no room is left, the third thinks and
    // says nothing, and each is asked again with thinking switched off. The third request leaves
    // `think` unset once more, so the switch holds for one question and not for the model.
    vendors.ollama.next({ thinking: 'hm '.repeat(9000), text: 'Yes.' }, 'Yes.', { thinking: 'Hm.' }, 'No.')
    for (const text of ['Yes.', 'No.']) expect(await hear(ollama, { model })).toEqual({ text })
    const chats = vendors.ollama.asked.filter(({ path }) => path === '/api/chat').slice(-4)
    expect(chats.map(({ body }) => body.think)).toEqual([undefined, false, undefined, false])
    // A model without thoughts may give an empty answer. That is passed on as it is, and is
    // neither a failure nor a reason to ask again.
    vendors.ollama.next('')
    expect(await hear(ollama)).toEqual({ text: '' })
    // The test of the lists further down counts on this offer: it expects the last two models and
    // not the first.
    vendors.ollama.offer('nomic-embed-text:latest', 'gemma4:cloud', 'llama3.2:latest')
  })

  it.each([
    [['The user greets.', ' I could use <b>.', '\n</thi', 'nk>\n\n', 'Hello.'], 'Hello.'],
    [['Hm.\n</think>\n\nHello.'], 'Hello.'],
    [['It ends with `</think>`.'], 'It ends with `</think>`.'],
    [['It ends with "', '</think>', '", you see.'], 'It ends with "</think>", you see.'],
    [['```\n', '</think>\n```'], '```\n</think>\n```'],
    [['Between <think> and </think>.'], 'Between <think> and </think>.'],
    [['I say "Hi!"', '</think>', 'Hello.'], 'Hello.'],
    [['I can:\n1. Ask\n2. **Greet**', '</think>', 'Hello.'], 'Hello.'],
    [['They want `ls`', '</think>', 'Hello.'], 'Hello.'],
    [['I could send <call>{"to":{}}</call>', '</think>', 'Hello.'], 'Hello.'],
    [['I could send\n```\n{}\n```', '</think>', 'Hello.'], 'Hello.'],
    [['So I say:\n"Hi.\n\nHow are you?"', '</think>', 'Hello.'], 'Hello.'],
    [['They greet! 👋', '</think>', '\n\n', '"Hello."'], '"Hello."'],
    [['Düşünceler ', '</think>', ' ile biter.'], 'Düşünceler </think> ile biter.'],
    [['模型用', '</think>', '标签。'], '模型用</think>标签。'],
    [['思考时，`', '</think>', '`标签。'], '思考时，`</think>`标签。'],
    [['It sent `Hm.', '</think>', 'Hi`.'], 'It sent `Hm.</think>Hi`.'],
    [['{"text":"\\"Hm.', '</think>', 'Hi"}'], '{"text":"\\"Hm.</think>Hi"}'],
    [['Use `x.split("</think>\\n")`.'], 'Use `x.split("</think>\\n")`.'],
    [['Hello.', '</think>', '\n'], 'Hello.</think>\n'],
    [['<think>Hm.</think>A lone </think> ends it.'], 'A lone </think> ends it.'],
  ])('is told from the answer where its first tag is missing: %j', async (text, answer) => {
    const lmStudio = new OpenAICompatibleAdapter('x', 'lmstudio', null)
    vendors.lmstudio.next({ text })
    let heard = ''
    // The pieces before a lone closing tag may have been passed on as the answer already.
    // `onNewAnswer` tells the caller to drop them, so whoever shows the text must start afresh
    // here, or the thoughts would stay in front of the answer.
    const onNewAnswer = () => {
      heard = ''
    }
    const asked = { ...request(lmStudio), model: 'qwen3-8b', onThinking, onNewAnswer }
    for await (const piece of lmStudio.chat(asked)) heard += piece
    expect(heard).toBe(answer)
    // What stands before the first closing tag must have been told as thoughts. This is compared
    // only where the answer is "Hello.", because most of the others keep the tag in their text.
    const [first = ''] = text.join('').split(/\n?<\/think>/)
    if (answer === 'Hello.')
      expect(
        thoughts
          .map(([thought]) => thought)
          .join('')
          .trim(),
      ).toBe(first)
  })

  it('gets it, too, once the usage has told of thoughts that nobody saw', async () => {
    const [model, onUsage] = ['google/gemini-3.8-flash', vi.fn()]
    const openrouter = new OpenAICompatibleAdapter('x', 'openrouter', 'right')
    vendors.openrouter.offer(model)
    const reply = { thinking: 'Hm.', text: 'Yes.', usage: { input: 5, output: 3 } }
    vendors.openrouter.next(reply, reply)
    for (const _ of [1, 2]) await hear(openrouter, { model, maxTokens: 1000, onUsage })
    expect(onUsage).toHaveBeenLastCalledWith({ inputTokens: 5, outputTokens: 3 })
    // The first answer shows that the model thinks, though nobody listens to it, so the second
    // call asks for 1000 + 5000 = 6000. The vendor's whole list is compared here, so no earlier
    // test may have sent OpenRouter anything.
    expect(vendors.openrouter.asked.map(({ body }) => body.max_tokens)).toEqual([1000, 6000])
  })

  it('is left out once it is refused, but not after other failures', async () => {
    vendors.anthropic.next({ status: 400, text: 'The budget is too large.' }, 'Plainly.')
    expect(await hear(anthropic, { onThinking })).toEqual({ text: 'Plainly.' })
    // The listener is told of an end even though no thought has come, so it isn't left waiting
    // after the refusal.
    expect(thoughts[0]).toEqual(['', true])
    expect(vendors.anthropic.asked.at(-1)?.body).not.toHaveProperty('thinking')

    // An overloaded vendor must not be asked again without thinking. "Never sent." proves it: the
    // reply is still in the queue after the failure, and the next call takes it.
    vendors.anthropic.next({ status: 529, text: 'Overloaded.' }, 'Never sent.')
    expect((await hear(anthropic, { onThinking })).error?.message).toMatch(/Overloaded/)
    expect(await hear(anthropic)).toEqual({ text: 'Never sent.' })
  })
})

it('says that Perplexity has searched the web, and which pages it names', async () => {
  const perplexity = new OpenAICompatibleAdapter('x', 'perplexity', 'k', vendors.perplexity.baseUrl)
  const found: (readonly string[])[] = []
  vendors.perplexity.next({ text: 'Lamps cost 12.', search: 'done' }, 'Lanterns cost 30.')
  const onSearched = (pages: readonly string[]) => found.push(pages)
  for (const _question of [1, 2]) await hear(perplexity, { model: 'sonar', onSearched })
  // An empty list says that a search took place, and the pages follow once they are named. The
  // first answer gives both, the second names no pages and leaves it at the empty list.
  expect(found).toEqual([[], ['https://lamps.example/green'], []])
})

it('reads an answer beside which a server names its sources in a shape of its own', async () => {
  const own = new OpenAICompatibleAdapter('x', 'custom', 'k', vendors.elevenlabs.baseUrl)
  const choices = [{ delta: { content: 'Yes.' }, finish_reason: 'stop' }]
  // Three shapes that differ from a plain list of pages: a record by number, a list with null in
  // it, and an empty record. Sources are an extra, so failing to read them must not cost the
  // answer.
  for (const more of [{ citations: { 1: 'a.pdf' } }, { search_results: [null] }, { search_results: {} }]) {
    const told = `data: ${JSON.stringify({ choices, ...more })}\n\n`
    vendors.elevenlabs.on('/chat/completions', () => new Response(told))
    expect(await hear(own)).toEqual({ text: 'Yes.' })
  }
})

it('lets the vendor go on with a search that it has paused, six times at most', async () => {
  const search = { tools: [{ type: 'web_search_20250305', name: 'web_search' }] }
  const paused = { text: 'I look it up.', search: 'paused' } as const
  vendors.anthropic.next(paused, { text: ['It is', ' there.'], search: 'done' })
  const onSearched = vi.fn()
  expect(await hear(anthropic, { ...search, onSearched })).toEqual({ text: 'I look it up.\n\nIt is there.' })
  // The search is told once, at the very end, with the pages from both parts. The same page found
  // twice stays in the list twice.
  expect(onSearched).toHaveBeenCalledExactlyOnceWith(Array(2).fill('https://lamps.example/green'))
  const { messages } = vendors.anthropic.asked.at(-1)?.body ?? {}
  // To go on, the vendor gets its own unfinished turn back as the last message, without a new one
  // from the user.
  expect(messages.map(({ role }: ChatMessage) => role)).toEqual(['user', 'assistant'])
  expect(messages[1].content[0]).toMatchObject({ type: 'server_tool_use' })

  const before = vendors.anthropic.asked.length
  const early: string[] = []
  // The seventh reply must remain in the queue. After six requests the adapter gives up and
  // reports the length as the reason; the plain call at the end then takes "Left over.", so that
  // the next test doesn't.
  vendors.anthropic.next(...Array(6).fill(paused), 'Left over.')
  await hear(anthropic, { ...search, onCutOff: (_limit, why) => early.push(why) })
  expect(early).toEqual(['length'])
  expect(vendors.anthropic.asked).toHaveLength(before + 6)
  await hear(anthropic)
})

it('tells the limit as its user has set it, though the model had room for thoughts beside it', async () => {
  const limits: number[] = []
  vendors.anthropic.next({ text: 'Half of', cutOff: true })
  await hear(anthropic, {
    model: 'claude-sonnet-5',
    maxTokens: 300,
    onCutOff: (limit: number) => limits.push(limit),
  })
  expect(limits).toEqual([300])
})

it('goes on with a paused search that the vendor has refused meanwhile, and begins none anew', async () => {
  const search = { tools: [{ type: 'web_search_20250305', name: 'web_search' }] }
  const before = vendors.anthropic.asked.length
  vendors.anthropic.next(
    { text: 'I look it up.', search: 'paused' },
    { status: 429 },
    'It is there.',
    'Next.',
  )
  expect((await hear(anthropic, search)).error?.message).toMatch(/^429/)
  expect(await hear(anthropic, search)).toEqual({ text: 'I look it up.It is there.' })
  expect(await hear(anthropic, search)).toEqual({ text: 'Next.' })
  const asked = vendors.anthropic.asked.slice(before)
  // The first question is sent with one message, and going on with its pause takes two. That
  // request is refused, so asking the same again resumes with two messages instead of starting
  // another search. Once it is answered the pause is forgotten, and the last question has one
  // message again.
  expect(asked.map(({ body }) => body.messages.length)).toEqual([1, 2, 2, 1])
})

describe('a server of the user’s own', () => {
  afterEach(() => {
    delete process.env.DUVEVOV_MODEL_SILENCE_MS
  })

  it('may answer one request after the other', async () => {
    process.env.DUVEVOV_MODEL_SILENCE_MS = '1500'
    let turn = Promise.resolve()
    vendors.qwen.on('/api/show', () => Response.json({}))
    vendors.qwen.on('/api/chat', async () => {
      // Each request waits for the one before it. The fourth gets its first byte after about 4 ×
      // 500 = 2000 ms, which is over the limit of 1500 ms, yet it must not fail: a server that is
      // busy with others hasn't fallen silent.
      turn = turn.then(() => sleep(500))
      await turn
      return new Response('{"message":{"content":"Yes."},"done":true}\n')
    })
    const busy = new OllamaAdapter('x', vendors.qwen.baseUrl)
    const heard = await Promise.all([1, 2, 3, 4].map(() => hear(busy)))
    expect(heard).toEqual(Array(4).fill({ text: 'Yes.' }))
  })

  it.each([
    ['arrived while the computer slept', 200],
    ['comes some time after the computer has slept', 3300],
  ])('is heard out where its answer %s', async (_when, workerData) => {
    process.env.DUVEVOV_MODEL_SILENCE_MS = '3000'
    const server = new Worker(SLOW, { eval: true, workerData })
    const [port] = await once(server, 'message')
    const heard = hear(new OllamaAdapter('x', `http://127.0.0.1:${port}`))
    // The standstill may begin only once the server has the request; otherwise it would be sent
    // after the sleep, and nothing would be tested.
    await once(server, 'message')
    // The whole thread stands still: no answer is read in this time, and no timer runs.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 3100)
    expect(await heard).toEqual({ text: 'Yes.' })
    await server.terminate()
  })

  it('fails after ten seconds where nobody takes the connection, as from another network', async () => {
    const full = new Worker(DEAF, { eval: true })
    const [port] = await once(full, 'message')
    // Three connections fill the short queue of a server that never accepts any, so the next one
    // gets no reply. The listeners are needed because Node throws a socket's error if nobody
    // listens for it.
    const waiting = [1, 2, 3].map(() => connect(port, '127.0.0.1').on('error', () => {}))
    await sleep(100)
    // Only these two are replaced, so the network goes on as usual while eleven seconds pass at
    // once. The real ones return before the result is awaited.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
    const heard = hear(new OpenAICompatibleAdapter('x', 'custom', 'k', `http://127.0.0.1:${port}/v1`))
    await vi.advanceTimersByTimeAsync(11_000)
    vi.useRealTimers()
    expect(forUser((await heard).error, '')).toMatch(/can't be reached/)
    for (const socket of waiting) socket.destroy()
    await full.terminate()
  })
})

/** A server that stands still once it listens. After the first few, connections to it don't come about. */
const DEAF = `
const { parentPort } = require('node:worker_threads')
const server = require('node:net').createServer().listen(0, '127.0.0.1', 1, () => {
  parentPort.postMessage(server.address().port)
  Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0)
})`

/**
 * A server in a thread of its own, so that it works while this one stands still. It answers so many milliseconds after it was
 * asked, and tells when that was.
 */
const SLOW = `
const { parentPort, workerData } = require('node:worker_threads')
const server = require('node:http').createServer(({ url }, response) => {
  if (url !== '/api/chat') return response.end('{}')
  parentPort.postMessage('asked')
  setTimeout(() => response.end('{"message":{"content":"Yes."},"done":true}\\n'), workerData)
})
server.listen(0, '127.0.0.1', () => parentPort.postMessage(server.address().port))`

it.each([
  ['anthropic', 'claude-sonnet-4-6'],
  ['anthropic', 'claude-sonnet-5'],
  ['openai', 'gpt-4o'],
  ['mistral', 'mistral-large-latest'],
  ['openrouter', 'anthropic/claude-sonnet-4.6'],
  ['openrouter', 'anthropic/claude-sonnet-5'],
  ['deepseek', 'deepseek-v4-pro'],
  ['qwen', 'qwen-plus'],
] as const)('gives the tool that a model of %s takes, or none: %s', async (name, model) => {
  const vendor = vendors[name]
  const before = vendor.asked.length
  if (name === 'openrouter') vendor.offer(model)
  const adapter =
    name === 'anthropic' ? anthropic : new OpenAICompatibleAdapter('x', name, 'right', vendor.baseUrl)
  const tools = [{ name: 'add', description: '', inputSchema: { type: 'object', properties: {} } }]
  // The three replies are a call with arguments, a call without any and plain talk. An empty
  // record is a valid choice and must not be confused with null, which means that no tool was
  // taken.
  vendor.next({ tool: { name: 'add', input: { n: 1 } } }, { tool: { name: 'add', input: {} } }, 'I talk.')
  const choose = () => adapter.selectTool(tools, 'Add one', model)
  expect(await choose()).toEqual({ toolName: 'add', toolInput: { n: 1 } })
  expect(await choose()).toEqual({ toolName: 'add', toolInput: {} })
  expect(await choose()).toBeNull()
  // Some models need more than one request until the adapter has found a form that they accept.
  // The bound only makes sure that this comes to an end.
  expect(vendor.asked.length - before).toBeLessThan(10)
})

it('says that the choice of a tool is too long where it leaves no room for the thoughts', async () => {
  const { custom } = vendors
  custom.offer({ id: 'thinker', context: 16_384 })
  const adapter = new OpenAICompatibleAdapter('x', 'custom', 'right', custom.baseUrl)
  // The thoughts overrun the first limit for a choice, and the larger one doesn't fit beside so
  // long a message in 16,384. What helps is a shorter text, so the fault has to be "length".
  const thinks = { thinking: 'hm '.repeat(4500), tool: { name: 'add', input: {} } }
  custom.next(thinks, thinks)
  await expect(adapter.selectTool([], 'Add one. '.repeat(4000), 'thinker')).rejects.toMatchObject({
    fault: 'length',
  })
})

it('hears of a failure that one vendor reports with success', async () => {
  const openrouter = new OpenAICompatibleAdapter('x', 'openrouter', 'right')
  const [model, failure] = ['anthropic/claude-sonnet-4.6', { status: 502, text: 'The model is down' }]
  vendors.openrouter.offer(model)
  vendors.openrouter.next(failure, failure)
  // The HTTP response is a success and the 502 stands in its body. Chat and choice of a tool read
  // it by different ways, so both are held to the same result.
  const seen = { fault: 'busy', refusal: { status: 502 }, message: '502 The model is down' }
  expect((await hear(openrouter, { model })).error).toMatchObject(seen)
  await expect(openrouter.selectTool([], 'Add', model)).rejects.toMatchObject(seen)
})

describe('whether a provider is ready', () => {
  const gone = 'http://127.0.0.1:2'
  // The body of a `describe` runs while the tests are being collected, so these three lines take
  // effect before the first test of the file. That is why tests further up give OpenRouter the key
  // "right".
  vendors.openrouter.accept('right')
  vendors.perplexity.on('/models', () => new Response('', { status: 404 }))
  vendors.custom.on('/models', () => new Response('', { status: 404 }))

  // Null means that the provider is ready. A missing list of models is no failure where a known
  // model can be tried instead, as with Perplexity; the custom server has neither, and its 404 is
  // reported.
  it.each<[string, ProviderAdapter, RegExp | null]>([
    ['a good key', anthropic, null],
    ['no key', new AnthropicAdapter('x', ' '), /^Anthropic API key is missing/],
    ['a key with a line break', new AnthropicAdapter('x', 'se\ncret'), /^The key holds a character/],
    ['a wrong key', new OpenAICompatibleAdapter('x', 'openrouter', 'wrong'), /^OpenRouter refused the key/],
    ['the right key', new OpenAICompatibleAdapter('x', 'openrouter', 'right'), null],
    ['no list of models', new OpenAICompatibleAdapter('x', 'perplexity', 'key'), null],
    [
      'neither list nor known model',
      new OpenAICompatibleAdapter('x', 'custom', 'key', vendors.custom.baseUrl),
      /404/,
    ],
    [
      'no server',
      new OpenAICompatibleAdapter('x', 'lmstudio', '', gone),
      /^LM Studio can't be reached. Is it running/,
    ],
    [
      'a server without encryption',
      new OpenAICompatibleAdapter('x', 'custom', 'key', vendors.custom.baseUrl.replace('http:', 'https:')),
      /speaks http, not https/,
    ],
    ['a local server', new OpenAICompatibleAdapter('x', 'lmstudio', ''), null],
    ['no local server', new OllamaAdapter('x', gone), /^Ollama can't be reached. Is it running/],
    ['Ollama', new OllamaAdapter('x', `${vendors.ollama.baseUrl}/`), null],
  ])('%s', async (_case, adapter, reason) => {
    const { available, error } = await adapter.probe()
    expect(available).toBe(reason === null)
    if (reason) expect(error).toMatch(reason)
    // Holds for each case, but matters for the key with a line break in it: the message may
    // describe the fault and must not quote the key.
    expect(error ?? '').not.toContain('cret')
  })
})

it('never repeats a key, though its vendor does', async () => {
  const key = 'sk-repeated-12345'
  vendors.deepseek.on('/models', () =>
    Response.json({ error: { message: `Unknown key ${key}.` } }, { status: 401 }),
  )
  vendors.deepseek.always({ status: 401, text: `Unknown key ${key}.` })
  const adapter = new OpenAICompatibleAdapter('x', 'deepseek', key)
  const { error } = await hear(adapter)
  const { error: sentence } = await adapter.probe()
  expect(sentence).toMatch(/refused the key: Unknown key …\. Enter it again/)
  // The vendor's sentence is kept with "…" in place of the key. Three ways out are checked
  // together: the error as it is written to text, its message, and the sentence of the probe.
  expect(withoutSecrets(asText(error)) + error?.message + sentence).not.toContain(key)
})

it('asks for a sign-in, and not for a key, where Ollama’s models in the cloud want one', async () => {
  vendors.ollama.next({ status: 401, text: 'unauthorized' })
  expect(forUser((await hear(ollama, { model: 'gemma4:cloud' })).error, '')).toBe(
    'Ollama isn’t signed in. Run “ollama signin” in a terminal, then try again.',
  )
})

it('lists the models that are there, or else those that are known', async () => {
  const ids = async (adapter: ProviderAdapter) => (await adapter.listModels()).map(({ id }) => id)
  // This vendor sends its list bare, without a record around it. Groq's fails with status 500, and
  // there the known models take its place.
  vendors.together.on('/models', () => Response.json([{ id: 'bare' }]))
  vendors.groq.on('/models', () => new Response('', { status: 500 }))
  expect(await ids(openai)).toEqual(['gpt-4o', 'gpt-6-luna'])
  expect(await ids(ollama)).toEqual(['gemma4:cloud', 'llama3.2:latest'])
  expect(await ids(anthropic)).toContain('claude-opus-4-8')
  expect(await ids(new OpenAICompatibleAdapter('x', 'together', 'key'))).toEqual(['bare'])
  expect(await ids(new OpenAICompatibleAdapter('x', 'groq', 'key'))).toEqual(['openai/gpt-oss-120b'])
})

it.each(['anthropic', 'openrouter', 'openai', 'google'] as const)(
  'takes no web page for an answer of %s',
  async vendor => {
    const paths = ['/models', '/auth/key', '/chat/completions']
    // The page comes with the default status of 200, so the status alone would make it look like a
    // success. The different paths are covered because the providers are probed in different ways.
    const page = () => new Response('<h1>Sign in</h1>', { headers: { 'content-type': 'text/html' } })
    for (const path of paths) vendors[vendor].on(path, page)
    const adapter =
      vendor === 'anthropic' ? new AnthropicAdapter('x', 'k') : new OpenAICompatibleAdapter('x', vendor, 'k')
    expect(await adapter.probe()).toMatchObject({
      available: false,
      error: expect.stringContaining('sign-in page'),
    })
  },
)
