import '../../frame/storage/testing.ts'
import { setTimeout as sleep } from 'node:timers/promises'
import { powerMonitor, powerSaveBlocker } from 'electron'
import { afterAll, afterEach, beforeEach, expect, test, vi } from 'vitest'
import { report, request } from '../../../../test/request.ts'
import { type Reply, startVendors } from '../../../../test/vendors/index.ts'
import { forUser } from '../../frame/errors/index.ts'
import { doWork, followWaits, waitOf } from '../../frame/work/index.ts'
import { createAgent, updateAgent } from '../../records/agents/index.ts'
import { answerWithFailover, registerProviderHandlers } from './index.ts'
import { addProviders, setProviders, watchQuestions } from './testing.ts'

/**
 * Six seconds stand for a minute, so a task's hour of patience is 360 s, a person's half minute is
 * 3 s, the first guessed pause is 100 ms and the longest 12 s. The time limits in the tests are
 * fractions of this value and move with it.
 */
const MINUTE = 6000
// `minutes` reads the variable at every call, so it works although the imports have already run,
// and a test can still stub another value.
process.env.DUVEVOV_MODEL_MINUTE_MS = String(MINUTE)

const vendors = await startVendors()
const { openai, groq, ollama } = vendors
afterAll(vendors.stop)

registerProviderHandlers()
const at = (vendor: 'ollama' | 'openai' | 'groq' | 'xai' | 'custom') => ({
  vendor,
  baseUrl: vendors[vendor].baseUrl,
})
// What a failed test leaves behind would go on asking in the next ones.
let end = new AbortController()
afterEach(() => {
  end.abort()
  // An aborted controller stays aborted, so without a new one every later `ask` would fail before
  // it was sent.
  end = new AbortController()
})
/**
 * The default is evaluated at each call and so takes the current `end`, not the one from when the
 * file was loaded.
 */
function ask(content: string, stop = end.signal) {
  // A test that passes its own signal is still ended by the hook, since either of the two aborts
  // the request.
  const signal = AbortSignal.any([stop, end.signal])
  return answerWithFailover('text', { messages: [{ role: 'user', content }] }, { agent: null, signal })
}
/**
 * The same string serves as name and task id, so a test can look up the wait with `waitOf` under
 * the name it gave here.
 */
const task = (taskId: string) => doWork({ name: taskId, taskId }, signal => ask(taskId, signal))

const told: (string | undefined)[] = []
followWaits(id => told.push(waitOf(id)))

// This brings back the scaled minute from above, which was assigned and not stubbed, so it
// survives the reset.
afterEach(() => void vi.unstubAllEnvs())
beforeEach(() => {
  setProviders(at('openai'))
  for (const vendor of [openai, groq, ollama]) {
    vendor.allow(Infinity)
    // The list is emptied in place, for these three vendors only; a test that counts the requests
    // of another one has to empty its list itself.
    vendor.asked.length = 0
  }
  openai.always('Done.')
  groq.always('Hello from groq.')
})

test('a hundred tasks fit into an account of 40 requests a minute, each answered once, and a person goes first', async () => {
  const answered: string[] = []
  openai.allow(40, MINUTE)
  openai.always(({ body }) => {
    answered.push(body.messages[0].content)
    return 'Done.'
  })
  const names = Array.from({ length: 100 }, (_, index) => `task ${index}`)
  const done = Promise.all(names.map(task))
  // By now the tasks beyond the limit stand in line. `letNextGo` prefers a waiter with `isFirst`,
  // so the greeting overtakes them instead of being answered as number 101.
  await sleep(MINUTE / 2)
  expect(await ask('Hello')).toBe('Done.')
  // The first forty were asked at once.
  expect(answered.indexOf('Hello')).toBeLessThan(60)

  expect(new Set(await done)).toEqual(new Set(['Done.']))
  // Comparing sorted lists also finds duplicates: a prompt that was answered twice would make the
  // list too long.
  expect(answered.toSorted()).toEqual(['Hello', ...names].toSorted())
  // Refused requests are in `asked` as well. Fewer than 200 for 101 answers leaves room for at
  // most 98 refusals, which fails if the waiting tasks all rush in whenever the line opens.
  expect(openai.asked.length).toBeLessThan(2 * names.length)
}, 180_000)

test.each<[string, Reply]>([
  ['is overloaded', { status: 503 }],
  ['has a fault', { status: 500 }],
  ['breaks off before it has said anything', { text: '', ending: 'break' }],
  ['breaks off in the middle', { text: 'Half of', ending: 'break' }],
])('a task is asked for again when its vendor %s, and says so meanwhile', async (_case, reply) => {
  // Two failures are the most that the broken answers allow, since a third would reach `MOST_LOST`
  // and end the task. In the last case the exact result also shows that "Half of" was dropped.
  openai.next(reply, reply, 'Done.')
  told.length = 0
  expect(await task('a')).toBe('Done.')
  expect(told[0]).toMatch(/^OpenAI .*\. It is asked again until \d\d:\d\d, /)
  expect(openai.asked).toHaveLength(3)
  // The first piece of the answer makes `untilTaken` tell null, which removes the sentence again.
  expect(waitOf('a')).toBeUndefined()
})

test.each<[string, Reply, RegExp]>([
  ['a refused key', { status: 401 }, /refused the key/],
  ['used-up credit', { status: 402 }, /credit .* is used up/],
])('%s fails at once', async (_case, reply, sentence) => {
  openai.next(reply)
  // The rejection is turned into a value, so that the sentence meant for the user can be checked.
  expect(forUser(await task('a').catch(error => error), '')).toMatch(sentence)
  expect(openai.asked).toHaveLength(1)
})

test('a task waits for a server that loads its model for long, though the model isn’t named', async () => {
  setProviders(at('custom'))
  // `looks--` compares before it subtracts, so nine looks get a 503 and the tenth gets the list.
  let looks = 9
  const loading = { error: { code: 503, message: 'Loading model', type: 'unavailable_error' } }
  vendors.custom.on('/models', () =>
    looks-- > 0 ? Response.json(loading, { status: 503 }) : Response.json({ data: [{ id: 'custom-small' }] }),
  )
  expect(await task('a')).toBe('Hello from custom.')
  vendors.custom.on('/models', () => Response.json({ data: [{ id: 'custom-small' }] }))
})

/**
 * A function, because the body of a `Response` can be read only once and each request needs a
 * fresh one.
 */
const SIGN_IN = () =>
  new Response('<h1>Sign in</h1>', { headers: { 'content-type': 'text/html; charset=utf-8' } })

test('a task waits until its user has signed in to the network, more often than a vendor is paid for nothing', async () => {
  setProviders(at('xai'))
  const whole = 'data: {"choices":[{"delta":{"content":"Done."},"finish_reason":"stop"}]}\n\ndata: [DONE]\n\n'
  // Four is one more than `MOST_LOST`. The task gets its answer only if such pages don't count as
  // lost answers.
  let pages = 4
  vendors.xai.on('/chat/completions', () => (pages-- > 0 ? SIGN_IN() : new Response(whole)))
  expect(await task('a')).toBe('Done.')
})

test('a page at an address that the user has entered is a wrong address, and fails at once', async () => {
  setProviders(at('custom'))
  vendors.custom.on('/chat/completions', SIGN_IN)
  vendors.custom.asked.length = 0
  expect(forUser(await task('a').catch(error => error), '')).toMatch(
    /answered with a web page\. Check the provider's address/,
  )
  // Other paths, such as the list of models, are recorded too and say nothing about repeated
  // questions.
  expect(vendors.custom.asked.filter(({ path }) => path.endsWith('/completions'))).toHaveLength(1)
})

test('a local server that isn’t running fails at once', async () => {
  setProviders({ vendor: 'ollama', baseUrl: 'http://127.0.0.1:2' })
  const began = performance.now()
  expect(forUser(await task('a').catch(error => error), '')).toMatch(/Is it running\?/)
  // A task would have 360 s of patience, so an end within 3 s shows that this failure isn't waited
  // out.
  expect(performance.now() - began).toBeLessThan(MINUTE / 2)
})

test('half an answer doesn’t stand for one that is empty', async () => {
  // `untilTaken` drops a kept half when the next piece comes, but also when the next answer ends
  // without one. Without that second check, "Half of" would be returned here.
  openai.next({ text: 'Half of', ending: 'break' }, '')
  expect(await task('a')).toBe('')
})

test('half an answer that a person has read is the last', async () => {
  // The same reply makes a task ask again. Here somebody may already have read the piece, so a new
  // answer can't replace it.
  openai.next({ text: 'Half of', ending: 'break' })
  expect(forUser(await ask('Hello').catch(error => error), '')).toMatch(/broke off/)
  expect(openai.asked).toHaveLength(1)
})

test('whoever sits there waits for half a minute at most, and nobody after a stop', async () => {
  openai.always({ status: 529, text: 'Overloaded' })
  const began = performance.now()
  const stop = new AbortController()
  const stopped = ask('Stop', stop.signal)
  setTimeout(() => stop.abort(new Error('stopped')), 200)
  // The handler is attached at once, because this request may fail while the test still awaits the
  // other one. It has no signal of its own, so the stop must not touch it.
  const hello = ask('Hello').catch(error => error)
  await expect(stopped).rejects.toThrow('stopped')
  expect(performance.now() - began).toBeLessThan(MINUTE / 3)
  // When the 3 s are up, `turn` rejects with the vendor's last refusal and not with a timeout, so
  // the person learns the reason.
  expect(forUser(await hello, '')).toMatch(/Overloaded/)
  expect(performance.now() - began).toBeLessThan(MINUTE)
})

test('another provider takes over before anything waits; where that one can’t, the first is waited for', async () => {
  setProviders(at('openai'), at('groq'))
  openai.next({ status: 429 })
  expect(await task('a')).toBe('Hello from groq.')
  expect(openai.asked).toHaveLength(1)

  // Nothing listens at the second address, so the failover finds no help there and has to come
  // back to the first provider.
  setProviders(at('openai'), { vendor: 'ollama', baseUrl: 'http://127.0.0.1:2' })
  openai.next({ status: 429 }, 'Back again.')
  expect(await task('b')).toBe('Back again.')

  setProviders(at('openai'), at('groq'))
  openai.next({ status: 429 }, { status: 429 }, 'Back again.')
  // A 400 isn't a passing failure, so this provider is out after one request, and the other is
  // waited for through a second 429.
  groq.next({ status: 400 })
  expect(await task('c')).toBe('Back again.')
})

test('where both are busy, the one that answers first is taken', async () => {
  setProviders(at('openai'), at('groq'))
  const stay = { status: 503 }
  groq.always(stay)
  openai.next(stay)
  expect(await task('both are busy')).toBe('Done.')
  expect(openai.asked).toHaveLength(2)

  openai.always(stay)
  // Once these three are used up, the vendor would refuse again, so the task has to take the
  // answer when it comes.
  groq.next(stay, stay, 'From the other.')
  expect(await task('both are busy again')).toBe('From the other.')
})

test('a person who waits for two that have long been busy gets the answer of the first once it is well', async () => {
  setProviders(at('openai'), at('groq'))
  const busy = { status: 503 }
  for (const vendor of [openai, groq]) vendor.always(busy)
  const stop = new AbortController()
  // The task id gives this request an hour, so it keeps asking and lets the guessed pauses grow.
  const others = doWork({ name: 'others', taskId: 'others' }, () => ask('Long', stop.signal)).catch(() => {})
  await sleep(MINUTE / 2)
  stop.abort()
  await others
  openai.always('Done.')
  // Pauses double from 100 ms, so refusals at about 0, 0.1, 0.3, 0.7 and 1.5 s leave 3.2 s as the
  // next one. That is more than a person's 3 s, and only the cap of `SHORT_PAUSE`, here 500 ms,
  // gets the greeting sent again in time.
  openai.next(busy)
  expect(await ask('Hello')).toBe('Done.')
})

test('two providers that both have a fault are asked with pauses, and the task says that it waits', async () => {
  const providers = setProviders(at('openai'), at('groq'))
  for (const vendor of [openai, groq]) vendor.always({ status: 500 })
  const answer = task('faults')
  await sleep(MINUTE / 6)
  expect(waitOf('faults')).toMatch(/has a fault. It is asked again until/)
  // With pauses of 100, 200, 400 and 800 ms, each vendor is asked about four times in this second,
  // so about eight in all. Asking without pauses would go far beyond the limit.
  expect(openai.asked.length + groq.asked.length).toBeLessThan(14)

  await request('provider:update', providers[0]?.id ?? '', { enabled: false })
  openai.asked.length = 0
  await sleep(MINUTE / 12)
  groq.always('Hello from groq.')
  expect(await answer).toBe('Hello from groq.')
  // The list was emptied after the provider was switched off, so one more request to it would show
  // here.
  expect(openai.asked).toEqual([])
})

test('where both want a longer pause than a person waits, both reasons come at once', async () => {
  setProviders(at('openai'), at('groq'))
  for (const vendor of [openai, groq]) vendor.allow(0.5)
  const began = performance.now()
  expect(forUser(await ask('Hello').catch(error => error), '')).toMatch(/OpenAI .* Groq /)
  // A pause that the vendor names isn't shortened for a person as a guessed one is. `mayAskAgain`
  // sees that it outlasts the 3 s and gives up without waiting.
  expect(performance.now() - began).toBeLessThan(MINUTE / 12)
})

test.each<[string, Reply, RegExp]>([
  ['whose connection ends', { text: '', ending: 'break' }, /broke off/],
  ['that never comes', { ending: 'silence' }, /stopped answering/],
  ['that stops in the middle', { text: 'Half of', ending: 'silence' }, /stopped answering/],
])('an answer %s three times is paid no fourth time', async (_case, reply, why) => {
  vi.stubEnv('DUVEVOV_MODEL_SILENCE_MS', '300')
  // The lost answers are counted for the work and not for each provider, so a second provider
  // doesn't bring three more attempts.
  for (const others of [[], [at('groq')]]) {
    setProviders(at('openai'), ...others)
    for (const vendor of [openai, groq]) {
      vendor.asked.length = 0
      vendor.always(reply)
    }
    expect(forUser(await task('thinks for long').catch(error => error), '')).toMatch(why)
    // Requests without a body aren't questions to the model and are left out of the count.
    expect([...openai.asked, ...groq.asked].filter(({ body }) => body)).toHaveLength(3)
  }
})

test.each(['before', 'after'])(
  'a task whose vendor is busy goes on after 70 minutes of sleep, of which the system tells %s its timers run',
  async order => {
    // A minute of 20 ms makes the task's hour 1.2 s, and the 70 minutes that follow block the
    // thread for 1.4 s. Counted by the clock, its patience would be over.
    vi.stubEnv('DUVEVOV_MODEL_MINUTE_MS', '20')
    openai.always({ status: 503 })
    const answer = task('sleeps')
    await expect.poll(() => waitOf('sleeps')).toMatch(/^OpenAI/)
    powerMonitor.emit('suspend')
    // Nothing runs meanwhile, but the clock goes on, as on macOS and Windows.
    Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, 70 * 20)
    // Here the overdue timer fires before `resume` arrives. `look` then measures the time awake
    // again instead of rejecting at once.
    if (order === 'after') await sleep(50)
    powerMonitor.emit('resume')
    await sleep(50)
    openai.always('Done.')
    expect(await answer).toBe('Done.')
  },
)

test('the computer stays awake while a model is asked, and for a minute after it', async () => {
  vi.stubEnv('DUVEVOV_MODEL_MINUTE_MS', '400')
  const held = () =>
    Array.from({ length: 100 }, (_, id) => powerSaveBlocker.isStarted(id)).filter(Boolean).length
  // Earlier requests keep the computer awake until their rest timer ends, which would spoil the
  // count.
  await expect.poll(held).toBe(0)
  const start = vi.spyOn(powerSaveBlocker, 'start')
  openai.next({ status: 503 }, { status: 400, text: 'No.' }, 'Done.')
  await expect(task('a')).rejects.toThrow()
  expect(held()).toBe(1)
  // Half of the 400 ms rest has passed, so the next tasks must cancel the running timer and take
  // over the blocker.
  await sleep(200)
  await Promise.all(['b', 'c'].map(task))
  // More than 400 ms have now passed since the first task but only 300 since the last ones, so a
  // timer left from the first would already have released the blocker.
  await sleep(300)
  expect(held()).toBe(1)
  await expect.poll(held).toBe(0)
  expect(start.mock.calls).toEqual([['prevent-app-suspension']])
})

test('a busy local model is waited for where nobody agrees to a paid one', async () => {
  setProviders(at('ollama'), at('openai'))
  ollama.next({ status: 503 }, 'Back again.')
  watchQuestions(() => report('provider:consentResponse', { approved: false }))
  expect(await task('a')).toBe('Back again.')
  expect(openai.asked).toEqual([])
})

// The parameter `end` is the way in which the provider is lost; it hides the controller of the
// same name.
test.each([
  ['removed', (id: string) => request('provider:remove', id)],
  ['switched off', (id: string) => request('provider:update', id, { enabled: false })],
])('what waits for a provider that is %s goes to the next at once', async (_how, end) => {
  const [busy] = setProviders(at('openai'))
  openai.always({ status: 429 })
  const tasks = Promise.all(['a', 'b', 'c'].map(task))
  await expect.poll(() => waitOf('c')).toMatch(/^OpenAI takes no more requests/)
  // The second provider is added only once the tasks wait, since otherwise they would go to it
  // right after the first refusal.
  addProviders(at('groq'))
  const began = performance.now()
  // A waiter that is let go finds in `requireThere` that its provider is gone, and `choosingAnew`
  // starts its work afresh with those that are left.
  await end(busy?.id ?? '')
  expect(await tasks).toEqual(Array(3).fill('Hello from groq.'))
  expect(performance.now() - began).toBeLessThan(MINUTE / 6)
})

test.each([true, false])(
  'where a local model is removed while it is waited for, a paid one is asked for: %s',
  async approved => {
    const [local] = setProviders(at('ollama'))
    ollama.next({ status: 503 })
    // One request in 60 s keeps the task waiting until the provider is removed.
    ollama.allow(1, 10 * MINUTE)
    const questions = watchQuestions(() => report('provider:consentResponse', { approved }))
    const answer = task('a').catch(error => forUser(error, 'test'))
    await expect.poll(() => waitOf('a')).toMatch(/^Ollama/)
    addProviders(at('openai'))
    await request('provider:remove', local?.id ?? '')
    expect(await answer).toMatch(
      approved ? 'Done.' : /^My ollama was removed .* did not agree to use My openai/,
    )
    // Starting afresh must not put the same question to the user twice.
    expect(questions).toHaveLength(1)
    expect(openai.asked).toHaveLength(approved ? 1 : 0)
  },
)

test('a step’s agent may no longer use the provider that is waited for: it gets nothing more, and the next does it at once', async () => {
  setProviders(at('openai'))
  const agent = createAgent({ workspaceId: 'ws-default', name: 'Mira', icon: '', color: '' })
  // The vendor asks for a pause of several minutes.
  openai.allow(1, 10 * MINUTE)
  // This uses up the one request that is allowed, so the step after it has to wait.
  await ask('Hello')
  const options = { agent, checkMaterialChange: false }
  const step = doWork({ name: 'step', taskId: 'step' }, signal =>
    answerWithFailover('text', { messages: [{ role: 'user', content: 'Hello' }] }, { ...options, signal }),
  )
  await expect.poll(() => waitOf('step')).toMatch(/^OpenAI takes no more requests/)
  const [other] = addProviders(at('groq'))
  // The first provider stays enabled and is only missing from this list; `isProviderGone` treats
  // both alike.
  const allowedProviderIds = [other?.id ?? '']
  updateAgent(agent.id, { aiPermissions: { ...agent.aiPermissions, allowedProviderIds } })
  // Read right after the update with nothing awaited in between, so whatever is sent later raises
  // the count.
  const before = openai.asked.length
  expect(await step).toBe('Hello from groq.')
  expect(openai.asked).toHaveLength(before)
})
