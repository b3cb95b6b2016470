/*
 * Runs the choice of provider and the takeover by another one against scripted vendors. A test
 * first stores the user's providers in order of preference, then queues replies with `next`, and
 * only then makes the call, because the replies are used up in the order in which they were
 * queued. It checks the text or error that comes back, the questions put to the user, and `asked`,
 * the requests that reached a vendor. The vendors run for the whole file, so what they have
 * recorded must be emptied between tests.
 */
import '../../frame/storage/testing.ts'
import { afterAll, afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { report } from '../../../../test/request.ts'
import { startVendors } from '../../../../test/vendors/index.ts'
import { CONSENT_WAIT_MS } from '../../../contract/providers.ts'
import { forUser } from '../../frame/errors/index.ts'
import { listProviders, removeProvider, updateProvider } from '../providers/index.ts'
import {
  answerWithFailover,
  callWithFailover,
  chooseProvider,
  chooseTool,
  providerRegistry,
  resolveProvider,
  waitForConsent,
} from './index.ts'
import { addProviders, setProviders, watchQuestions } from './testing.ts'

const vendors = await startVendors()
const { ollama, openai, groq } = vendors
afterAll(vendors.stop)

const HELLO = { messages: [{ role: 'user', content: 'Hello' }] } as const
/** What the user asks for without an agent. */
const OWN = { agent: null } as const
/**
 * Some text and then a break, so that a call fails after its reader has already seen words.
 */
const half = { text: 'Half an', ending: 'break' } as const
const at = (vendor: 'ollama' | 'openai' | 'groq' | 'xai') => ({ vendor, baseUrl: vendors[vendor].baseUrl })
/**
 * Gives the user's answer to the open question. It may be called from within the question itself,
 * since `requireConsentToSwitch` starts to wait before it pushes the question.
 */
const consent = (approved: boolean) => report('provider:consentResponse', { approved })

beforeEach(() => {
  // The arrays are emptied in place, so references to them stay valid. Those of the other vendors
  // keep their requests; a test that counts them has to empty them itself.
  for (const vendor of [ollama, openai, groq]) vendor.asked.length = 0
})

test('the first provider that can serve a capability is chosen, and the log says who was passed over', () => {
  const log = vi.spyOn(console, 'log')
  // The order of this list is the order of preference. The first two are passed over, each for a
  // reason that the log must name, so the third is chosen although the fourth could serve too.
  const [, , third, local] = setProviders(
    { vendor: 'anthropic', enabled: false },
    { vendor: 'openai', key: '' },
    { vendor: 'groq' },
    { vendor: 'ollama' },
  )
  expect(resolveProvider('text', { caller: 'chief', ...OWN })).toMatchObject({ config: third })
  expect(log.mock.lastCall?.[0]).toBe(
    `[resolver] 'chief' capability=text: skipped [anthropic:disabled, openai:no valid key] → ` +
      `selected groq ${third?.id.slice(0, 8)}`,
  )
  const excludeIds = [third?.id ?? '']
  expect(resolveProvider('text', { excludeIds, ...OWN })).toMatchObject({ config: local, model: '' })
  // `resolveProvider` returns null where nobody can serve, while `chooseProvider` throws.
  // `askWithFallback` uses the throwing one for the primary and the other one to look for a
  // fallback.
  expect(resolveProvider('tts', OWN)).toBeNull()
  expect(resolveProvider('vision', OWN)).toBeNull()
})

describe('a provider that refuses its key, or lacks credit,', () => {
  const chosen = () => resolveProvider('text', OWN)?.config.vendor
  // With a `providerId`, that provider is asked even while it ranks last, and no other takes over.
  // That is why these failures end in "no fallback" although Groq is ready.
  const ask = (providerId?: string) => answerWithFailover('text', HELLO, { ...OWN, providerId })
  afterEach(() => void vi.useRealTimers())

  test('comes last until it has answered, ten minutes have passed, or a test has proven its key', async () => {
    const [first] = setProviders(at('openai'), at('groq'))
    if (!first) throw new Error('no provider')
    const lackCredit = () => {
      openai.next({ status: 402, text: 'No balance.' })
      return expect(ask(first.id)).rejects.toThrow('no fallback')
    }
    await lackCredit()
    expect(chosen()).toBe('groq')
    // The list of models is free.
    expect(await providerRegistry.get(first.id)?.probe()).toEqual({ available: true })
    // A probe that succeeds proves the key but not the credit, so after a 402 the provider stays
    // last until it has given a real answer.
    expect(chosen()).toBe('groq')
    await ask(first.id)
    expect(chosen()).toBe('openai')

    await lackCredit()
    // Only the date is faked: the requests still need working timers. Eleven minutes is just past
    // the ten for which a refusal counts.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 11 * 60_000 })
    expect(chosen()).toBe('openai')

    openai.next({ status: 401, text: 'Wrong key.' })
    await expect(ask(first.id)).rejects.toThrow('no fallback')
    expect(chosen()).toBe('groq')
    // After a 401 the probe is proof enough, as the key was what had been refused. The faked date
    // stands still here, so it can't be the passing of time that brings the provider back.
    expect(await providerRegistry.get(first.id)?.probe()).toEqual({ available: true })
    expect(chosen()).toBe('openai')
  })

  test('is asked all the same where only a paid one could take the place of a local one', async () => {
    const [own] = setProviders(
      { vendor: 'custom', baseUrl: vendors.custom.baseUrl },
      at('groq'),
      at('ollama'),
    )
    vendors.custom.next({ status: 401, text: 'Wrong key.' })
    await expect(ask(own?.id)).rejects.toThrow('no fallback')
    // Groq comes before Ollama in the user's order, yet it is skipped: a refusal at a local
    // provider must not quietly move the work to a paid one.
    expect(chosen()).toBe('ollama')
    // With Ollama switched off, only Groq could step in, so the custom provider is chosen in spite
    // of its refused key.
    updateProvider(listProviders()[2]?.id ?? '', { enabled: false })
    expect(chosen()).toBe('custom')
  })
})

describe('an agent with a provider of its own', () => {
  // An empty list of ids means no restriction, not that nothing is allowed.
  const agentWith = (...allowedProviderIds: string[]) => ({
    name: 'Ada',
    aiPermissions: { allowedTools: [], allowedProviderIds, maxTokensPerTask: 1000 },
  })
  // Gives the chosen provider's name, or else the sentence that the user would read, so that one
  // helper can check both outcomes.
  const refusal = (capability: 'text' | 'image-gen', options: Parameters<typeof chooseProvider>[1]) => {
    try {
      return chooseProvider(capability, options).config.name
    } catch (error) {
      return forUser(error, '')
    }
  }

  test('never reaches another one: not when it fails, for a picture, by hand, or once it is removed', async () => {
    const [local, paid] = setProviders(at('ollama'), at('openai'))
    if (!local || !paid) throw new Error('no providers')
    const agent = agentWith(local.id)
    ollama.next(half)
    // Without the question of consent, only the agent's own list can keep the work away from
    // OpenAI.
    const options = { agent, checkMaterialChange: false }
    await expect(answerWithFailover('text', HELLO, options)).rejects.toThrow('no fallback text provider')
    expect(refusal('image-gen', { agent })).toMatch(/^None of .* Ada may use .*My ollama can't do this kind/)
    expect(refusal('text', { agent, providerId: paid.id })).toMatch(
      /^My openai is not among the providers of Ada/,
    )

    removeProvider(local.id)
    // The new provider has the same name but another id. Permissions go by id, so it doesn't
    // inherit the place of the removed one.
    addProviders(at('ollama'))
    expect(refusal('text', { agent })).toMatch(/My ollama was removed\. .* allow Ada another one/)
    expect(refusal('text', { agent, providerId: local.id })).toMatch(
      /^My ollama was removed\. Choose another/,
    )
    expect(openai.asked).toEqual([])
  })

  test('shows its work to no provider of others, and what came from this computer stays there', () => {
    const [paid, local, other] = setProviders(at('openai'), at('ollama'), at('groq'))
    if (!paid || !local || !other) throw new Error('no providers')
    // Work that quotes other agents may only go to a provider that all of them allow. Ada allows
    // the local one, Bea Groq and the local one, and Cleo sets no limit, so only the local one
    // remains.
    const [ada, bea, cleo] = [agentWith(local.id), agentWith(other.id, local.id), agentWith()]
    expect(refusal('text', { agent: cleo, shows: [ada, bea] })).toBe('My ollama')
    expect(refusal('text', { agent: null, staysLocal: true })).toBe('My ollama')
    updateProvider(local.id, { enabled: false })
    expect(refusal('text', { agent: cleo, shows: [ada, bea] })).toMatch(
      /^None of .*: My ollama is switched off/,
    )
    // One list holds only the paid provider and the other only the local one, so nothing is left
    // in common.
    expect(refusal('text', { agent: agentWith(paid.id), shows: [ada] })).toMatch(/no provider in common/)
    expect(refusal('text', { agent: null, staysLocal: true })).toMatch(/^This was to stay on this computer/)
    setProviders()
    expect(refusal('text', { agent: null, staysLocal: true })).toMatch(/^No model provider is ready/)
  })

  test('may be given several, of which the user’s first one is asked', () => {
    const [, second, third] = setProviders(at('groq'), at('openai'), at('ollama'))
    if (!second || !third) throw new Error('no providers')
    // The ids are given in reverse on purpose: the user's order decides, not that of the agent's
    // list.
    const agent = agentWith(third.id, second.id)
    expect(chooseProvider('text', { agent }).config).toEqual(second)
    expect(chooseProvider('text', { agent, excludeIds: [second.id] }).config).toEqual(third)
    expect(chooseProvider('text', { agent, providerId: third.id }).config).toEqual(third)
    expect(chooseProvider('text', { agent: agentWith() }).config.vendor).toBe('groq')
  })
})

// In the second row, `staysLocal` doesn't rule out OpenAI as the fallback: `askWithFallback` lifts
// it for that search when the user is going to be asked anyway.
test.each([{ what: 'any work' }, { what: 'work that was to stay here', staysLocal: true }])(
  'a paid provider takes over $what from a local one once the user agrees, and only its answer is kept',
  async ({ staysLocal }) => {
    const [from, to] = setProviders(at('ollama'), at('openai'))
    const questions = watchQuestions(() => consent(true))
    ollama.next(half)
    openai.next('The whole answer.')

    const shown: string[] = []
    const answer = await answerWithFailover('text', HELLO, {
      caller: 'chief',
      ...OWN,
      staysLocal,
      onText: text => shown.push(text),
      onNewAnswer: () => shown.push(' | '),
    })

    expect(answer).toBe('The whole answer.')
    // `onText` also receives the broken-off beginning, with `onNewAnswer` marking where it ends.
    // The returned answer was emptied at that mark, so it holds only the second text.
    expect(shown.join('')).toBe('Half an | The whole answer.')
    expect(questions).toEqual([
      {
        from: { id: from?.id, name: 'My ollama', vendor: 'ollama', type: 'local' },
        to: { id: to?.id, name: 'My openai', vendor: 'openai', type: 'cloud' },
        reason: 'local-to-paid',
        caller: 'chief',
      },
    ])
  },
)

test('without the user’s consent nothing is sent to the paid provider, and the failure says why', async () => {
  setProviders(at('ollama'), at('openai'))
  watchQuestions(() => consent(false))
  ollama.next(half)

  // The rejection becomes a value, so that both its message for the log and its sentence for the
  // user can be checked.
  const error = await answerWithFailover('text', HELLO, { caller: 'chief', ...OWN }).catch(each => each)

  expect(error.message).toBe("[failover] 'chief' user declined ollama→openai paid failover")
  expect(forUser(error, '')).toMatch(/^My ollama stopped answering, and you did not agree to use My openai/)
  expect(openai.asked).toEqual([])
})

// The first row turns the question off. The other two leave it on, but `requireConsentToSwitch`
// only asks when work goes from a local provider to a cloud one.
test.each([
  { why: 'the work is not the user’s own', from: 'ollama', to: 'openai', checkMaterialChange: false },
  { why: 'the next one costs nothing', from: 'openai', to: 'ollama', checkMaterialChange: true },
  { why: 'both cost money', from: 'groq', to: 'openai', checkMaterialChange: true },
] as const)('the next provider takes over without a question when $why', async row => {
  setProviders(at(row.from), at(row.to))
  const questions = watchQuestions()
  vendors[row.from].next({ status: 403 })

  const { checkMaterialChange } = row
  expect(await answerWithFailover('text', HELLO, { checkMaterialChange, ...OWN })).toBe(
    `Hello from ${row.to}.`,
  )
  expect(questions).toEqual([])
})

test('an agent works with the models that the user has set, and it is known who answers', async () => {
  const [first] = setProviders(at('groq'), at('openai'))
  updateProvider(first?.id ?? '', { defaultModel: 'llama-3.1-8b-instant' })
  groq.next({ status: 500 })
  const asked: string[] = []
  const onProvider = ({ name }: { name: string }, model: string) => void asked.push(`${name}: ${model}`)
  await answerWithFailover('text', HELLO, { prefersDefaultModel: true, onProvider, ...OWN })
  // Groq is asked for the model the user has set, which `prefersDefaultModel` puts before the best
  // one for the work. Each provider is reported as its turn comes, so the list also shows the
  // order.
  expect(asked).toEqual(['Groq: llama-3.1-8b-instant', 'OpenAI: gpt-4o'])
})

test('a failure of the second provider ends the call', async () => {
  setProviders(at('groq'), at('openai'), at('ollama'))
  groq.next({ status: 403 })
  openai.next({ status: 403, text: 'Not for you' })
  const error = await answerWithFailover('text', HELLO, OWN).catch(each => each)
  expect(error.message).toBe('403 Not for you')
  // Both reasons are told, in the order of the failures. Ollama is never tried, because a call
  // goes no further than its primary and one fallback.
  expect(forUser(error, '')).toMatch(/^Groq \(.*\) answered 403.* OpenAI \(gpt-4o\) answered 403/)
  expect(ollama.asked).toEqual([])
})

test('without a provider, or another one, the user reads what to do', async () => {
  setProviders()
  const none = await answerWithFailover('tools', HELLO, { caller: 'chief', ...OWN }).catch(each => each)
  expect(none.message).toBe("[failover] no tools provider available for 'chief'")

  setProviders(at('openai'))
  openai.next({ status: 401, text: 'Wrong key' })
  const alone = await answerWithFailover('text', HELLO, { caller: 'chief', ...OWN }).catch(each => each)
  expect(alone.message).toBe("[failover] 'chief' no fallback text provider after openai failure")
  // The last sentence is only added when the caller named no provider, since otherwise no other
  // one was looked for.
  expect(forUser(alone, '')).toMatch(/refused the key: Wrong key.*No other provider is ready/)
})

test('what outgrows its model on the way is shortened, and only the new answer is kept', async () => {
  setProviders(at('xai'))
  const half = 'data: {"choices":[{"delta":{"content":"Half an"}}]}\n\n'
  const full = 'data: {"error":{"message":"The context length was exceeded"}}\n\n'
  // Three messages get half an answer and then the error about length; a single one gets a
  // complete answer. `shorten` cuts the three down to one, so the second request succeeds at the
  // same provider.
  vendors.xai.on(
    '/chat/completions',
    ({ body }) =>
      new Response(
        body.messages.length > 1 ? half + full : `${half.replace('Half an', 'Whole.')}data: [DONE]\n\n`,
      ),
  )
  const messages = [...HELLO.messages, { role: 'assistant', content: 'Hi' }, ...HELLO.messages] as const
  const shorten = () => HELLO
  expect(await answerWithFailover('text', { messages }, { ...OWN, shorten })).toBe('Whole.')
})

test.each(['ollama', 'lmstudio', 'custom'] as const)(
  'an answer that the server of %s can’t read is asked for anew, and only the new one is kept',
  async vendor => {
    const { baseUrl, next, asked } = vendors[vendor]
    setProviders({ vendor, baseUrl })
    const unreadable = { text: 'YES', ending: 'unreadable' } as const
    // A model is asked three times at most. Here the third reply is the good one, and the "YES" of
    // the first attempt is dropped, or the result would be "YESYES".
    next(unreadable, { status: 500, text: "tool 'project.create' not found" }, 'YES')
    expect(await answerWithFailover('text', HELLO, OWN)).toBe('YES')
    next(unreadable, unreadable, unreadable)
    asked.length = 0
    await expect(answerWithFailover('text', HELLO, OWN)).rejects.toThrow('no fallback')
    // Only requests that carry messages count as attempts at an answer.
    expect(asked.filter(({ body }) => body?.messages)).toHaveLength(3)

    if (vendor === 'ollama') return
    // The name is read from the request, because a tool may be offered under another name than its
    // own. `chooseTool` translates it back.
    next(unreadable, ({ body }) => ({ tool: { name: body.tools[0].function.name, input: { n: 1 } } }))
    const tool = { name: 'add', description: '', inputSchema: { type: 'object' } }
    expect(await chooseTool([tool], 'Add one', OWN)).toMatchObject({ toolName: 'add' })
  },
)

test('what a vendor ends on the way isn’t sent there again: it may have been flagged', async () => {
  setProviders(at('openai'))
  openai.next({ text: 'Well, ', ending: 'unreadable' })
  await expect(answerWithFailover('text', HELLO, OWN)).rejects.toThrow('no fallback')
  // The same broken reply leads to three requests at a local server, but to a single one here.
  expect(openai.asked).toHaveLength(1)
})

test('a tool is chosen by the first provider that can choose one, whatever the tool is called', async () => {
  const tools = ['files.list', 'documents.batchUpdate/insertText'].map(name => ({
    name,
    description: '',
    inputSchema: { type: 'object' },
  }))
  setProviders(at('ollama'))
  await expect(chooseTool(tools, 'Write it', OWN)).rejects.toThrow('no tool-choice provider')

  setProviders(at('ollama'), at('openai'), at('groq'))
  openai.next({ status: 500 })
  // Groq picks the second tool by the name it was offered. The result must carry the original
  // name, dots and slash included.
  groq.next(({ body }) => ({ tool: { name: body.tools[1].function.name, input: { text: 'Hello' } } }))
  expect(await chooseTool(tools, 'Write it', OWN)).toEqual({
    toolName: 'documents.batchUpdate/insertText',
    toolInput: { text: 'Hello' },
  })
  // A name that matches no offered tool yields null, so nobody can act on a tool that the model
  // made up.
  groq.next({ tool: { name: 'delete_everything', input: {} } })
  openai.next({ status: 500 })
  expect(await chooseTool(tools, 'Write it', OWN)).toBeNull()
  expect(ollama.asked).toEqual([])
})

test('a user who cancels ends the call, whatever it is doing', async () => {
  setProviders(at('ollama'), at('openai'))
  const midAnswer = new AbortController()
  const questions = watchQuestions()
  // The vendor falls silent after its words, so the call is waiting for more when it is cancelled.
  // The abort must end that wait without a question about OpenAI.
  ollama.next({ text: 'One two', ending: 'silence' })
  const reading = async () => {
    for await (const _ of callWithFailover('text', HELLO, { signal: midAnswer.signal, ...OWN }))
      midAnswer.abort(new Error('cancelled'))
  }
  await expect(reading()).rejects.toThrow('cancelled')
  expect(questions).toEqual([])

  const inQuestion = new AbortController()
  // Here the user cancels while the question is open. The abort reason must come out, not the
  // error for a refusal.
  watchQuestions(() => inQuestion.abort(new Error('cancelled too')))
  ollama.next(half)
  await expect(answerWithFailover('text', HELLO, { signal: inQuestion.signal, ...OWN })).rejects.toThrow(
    'cancelled too',
  )
  expect(openai.asked).toEqual([])
})

test('one answer settles every open question, silence is a no, and nothing is left behind', async () => {
  vi.useFakeTimers()
  const cancel = new AbortController()
  const settled = Promise.all([waitForConsent(cancel.signal), waitForConsent()])
  // Both waits have to be open before this answer is given, which is why they are only awaited
  // afterwards.
  consent(true)
  expect(await settled).toEqual([true, true])

  const silent = waitForConsent()
  vi.advanceTimersByTime(CONSENT_WAIT_MS)
  expect(await silent).toBe(false)

  const cancelled = waitForConsent(cancel.signal)
  cancel.abort(new Error('cancelled'))
  await expect(cancelled).rejects.toThrow('cancelled')
  // An answer, a timeout and an abort must each clear the timer of their wait; one left running
  // would be counted here.
  expect(vi.getTimerCount()).toBe(0)
  vi.useRealTimers()
})
