/*
 * Pins down how failures of model vendors are read. Raw statuses, bodies, headers and connection
 * errors go through vendorRefusal or explainedFailure, and the resulting fault, sentence, wait and
 * log line are checked. The same failures then go to isPassingFailure and endedUnsaid, which tell
 * whether another try may help and whether the vendor may already have worked. Further cases cover
 * which names stand for chat models and how long a vendor may stay silent. Some cases change the
 * platform or the clock of the process and put it back at their end.
 */
import { once } from 'node:events'
import { type AddressInfo, createServer } from 'node:net'
import { expect, it, vi } from 'vitest'
import { errorBody, NOT_IN_PLAN } from '../../../../../test/vendors/refusals.ts'
import type { ProviderFault } from '../../../../contract/index.ts'
import { asText } from '../../../frame/errors/index.ts'
import { doWork } from '../../../frame/work/index.ts'
import { endedUnsaid, explainedFailure, isPassingFailure, vendorRefusal } from './failures.ts'
import { isChatModel } from './knownModels.ts'
import { listenFor } from './silence.ts'

const CLOUD = { type: 'cloud' } as const
const LOCAL = { type: 'local' } as const

// Many rows hold the order of the checks in faultOf. "Request too large" and "insufficient_quota"
// both come with 429, so they have to be matched before the general rule that makes 429 "busy".
// "Too many tokens" means "length" unless "wait" follows in the same sentence. A 500 is "other"
// and passes all the same, because isPassingFailure looks at the status too for a cloud provider.
it.each<[status: number, body: string, fault: ProviderFault, passes: boolean]>([
  [429, '{"error":{"type":"rate_limit_error","message":"Too many requests"}}', 'busy', true],
  // This vendor speaks of a quota at every limit, even at that of a minute.
  [
    429,
    '[{"error":{"status":"RESOURCE_EXHAUSTED","message":"You exceeded your current quota"}}]',
    'busy',
    true,
  ],
  [
    429,
    '{"error":{"message":"Request too large for gpt-4o: Limit 30000, Requested 41000"}}',
    'length',
    false,
  ],
  [503, '{"error":{"message":"Service unavailable"}}', 'busy', true],
  [529, '{"error":{"type":"overloaded_error","message":"Overloaded"}}', 'busy', true],
  [500, '{"error":{"message":"Internal error"}}', 'other', true],
  [429, '{"error":{"message":"You exceeded your quota","code":"insufficient_quota"}}', 'credit', false],
  [402, '{"error":{"message":"Insufficient Balance"}}', 'credit', false],
  [400, '{"error":{"message":"Your credit balance is too low to access the API."}}', 'credit', false],
  [401, '{"error":{"message":"Invalid key"}}', 'key', false],
  [400, '{"error":"This model\'s maximum prompt length is 131072"}', 'length', false],
  [400, '[{"error":{"message":"The input token count (9) exceeds the maximum"}}]', 'length', false],
  [400, '{"error":{"message":"Range of input length should be [1, 30720]"}}', 'length', false],
  [400, '{"error":{"message":"the request exceeds the available context size"}}', 'length', false],
  [400, '{"error":{"message":"too many tokens: size limit exceeded by 139 tokens"}}', 'length', false],
  [400, '{"error":{"message":"Too many tokens, please wait before trying again."}}', 'busy', true],
  [
    404,
    '{"error":{"message":"No endpoints found matching your data policy (Free model publication)"}}',
    'other',
    false,
  ],
  [404, '{"error":{"message":"No endpoints found for this model"}}', 'model', false],
  [400, '{"error":{"message":"max_tokens must be positive"}}', 'other', false],
  [429, JSON.stringify(errorBody('google', NOT_IN_PLAN)), 'other', false],
  [429, JSON.stringify(errorBody('google', NOT_IN_PLAN)).replace('limit: 0', 'limit: 20'), 'busy', true],
  [
    429,
    '{"error":{"message":"Your account is not active, please check your billing details on our website.","type":"billing_not_active","code":"billing_not_active"}}',
    'credit',
    false,
  ],
  [
    403,
    '{"error":{"message":"Project `proj_1` does not have access to model `gpt-6-luna`","code":"model_not_found"}}',
    'model',
    false,
  ],
])('a refusal with %i %s is "%s"', (status, body, fault, passes) => {
  // The failure is wrapped in a plain error because callers may hold it that way: isPassingFailure
  // has to find it along the chain of causes.
  const failure = vendorRefusal('OpenAI', status, body)
  expect([failure.fault, isPassingFailure(new Error('Failed', { cause: failure }), CLOUD)]).toEqual([
    fault,
    passes,
  ])
})

it('what a plan doesn’t include is named, though the vendor says that it was used up', () => {
  expect(vendorRefusal('Google AI', 429, JSON.stringify(errorBody('google', NOT_IN_PLAN))).sentence).toMatch(
    /^Your plan at Google AI doesn't include this\. Change it in your account there/,
  )
})

it('on a Mac, what the system keeps from computers nearby is told to be allowed', () => {
  const { platform } = process
  const told = (name: NodeJS.Platform) => {
    // The platform is read-only, so a plain assignment wouldn't change it. explainedFailure reads
    // it at each call, which is why one test can play both systems.
    Object.defineProperty(process, 'platform', { value: name })
    return explainedFailure('Ollama', new TypeError('fetch failed', { cause: failed('EHOSTUNREACH') }))
      .sentence
  }
  expect(told('darwin')).toMatch(/Is it running\? If so, allow DuvevOV in .* Local Network/)
  expect(told('linux')).toMatch(/Is it running\? Start it/)
  Object.defineProperty(process, 'platform', { value: platform })
})

it('an empty account is told from a busy vendor', () => {
  const { sentence } = vendorRefusal('OpenAI', 429, '{"error":{"message":"No","code":"insufficient_quota"}}')
  expect(sentence).toMatch(/^Your credit at OpenAI is used up: No\. Add some/)
})

// A refused connection means that nobody listens there. For a local server that needs the user, so
// waiting doesn't help, while a cloud vendor may come back. ENETUNREACH isn't among the codes for
// an absent server, so it becomes "unreachable", which passes for both types.
it.each([
  ['ECONNREFUSED', 'absent', false],
  ['ENETUNREACH', 'unreachable', true],
])('after %s a server of the user’s own is "%s"', (code, fault, passes) => {
  const failure = explainedFailure('Ollama', new TypeError('fetch failed', { cause: { code } }))
  expect(failure).toMatchObject({ fault })
  expect([isPassingFailure(failure, LOCAL), isPassingFailure(failure, CLOUD)]).toEqual([passes, true])
})

/**
 * The test for the Mac above uses this too. That works because the bodies of tests run only once
 * the whole module has been evaluated.
 */
const failed = (code: string, message = '') => Object.assign(new Error(message), { code })
// The proxy's code, UND_ERR_ABORTED, doesn't show that nothing was sent. Only the words "HTTP
// Tunneling" in its message do, so codes and messages are both searched.
it.each([
  ['the computer is offline', failed('ENOTFOUND'), false],
  [
    'nobody but the proxy answered',
    failed('UND_ERR_ABORTED', 'Proxy response (502) !== 200 when HTTP Tunneling'),
    false,
  ],
  ['the connection broke', failed('UND_ERR_SOCKET', 'other side closed'), true],
])('it is known whether a vendor may have worked for nothing where %s', (_case, cause, mayHave) => {
  expect(endedUnsaid(explainedFailure('OpenAI', new TypeError('fetch failed', { cause })))).toBe(mayHave)
})

it('a vendor hasn’t worked where a network resets each connection before its encryption stands', async () => {
  // The connection is accepted and then reset at the first bytes, the client's greeting for TLS.
  // From the code alone, this could pass for a connection that broke during an answer. What tells
  // them apart is that undici reports the error as a failure to connect.
  const network = createServer(socket => socket.once('data', () => socket.resetAndDestroy()))
  await once(network.listen(0, '127.0.0.1'), 'listening')
  const { port } = network.address() as AddressInfo
  const failure = await fetch(`https://127.0.0.1:${port}`).catch(error => explainedFailure('OpenAI', error))
  network.close()
  expect(isPassingFailure(failure, CLOUD)).toBe(true)
  expect(endedUnsaid(failure)).toBe(false)
})

// The header in milliseconds wins over the one in seconds: 1200, not 2000. "soon" is neither a
// number nor a date, so no wait is given.
it.each([
  [{ 'retry-after': '7' }, '', 7000],
  [{ 'retry-after-ms': '1200', 'retry-after': '2' }, '', 1200],
  [{}, '[{"error":{"details":[{"retryDelay":"34s"}]}}]', 34_000],
  [{ 'retry-after': 'soon' }, '', undefined],
])('knows how long %o %s wants it to wait', (given, body, ms) => {
  expect(vendorRefusal('Google', 429, body, { headers: new Headers(given) }).refusal.retryAfterMs).toBe(ms)
})

it('stands in the log as one line, with its task and the vendor’s name for the request', async () => {
  const headers = new Headers({ 'x-request-id': 'req_7' })
  // The refusal has to be made inside the task, since the log line takes the task's id at that
  // moment.
  const cause = await doWork({ name: 'A task', taskId: 'task-1' }, async () =>
    vendorRefusal('OpenAI (gpt-4o)', 429, '{"error":"Slow down"}', {
      headers,
      cause: new TypeError('refused'),
    }),
  )
  expect(asText(new Error('No answer', { cause }))).toBe(
    'No answer: task task-1: OpenAI (gpt-4o): 429 Slow down (request req_7)',
  )
})

// Only the last part of a path counts, with any slashes after it: "/data/images/llama/" is judged
// by "llama/", so "images" doesn't rule it out.
it.each([
  ['/home/potts/images/Llama-3.2.gguf', true],
  ['C:\\Voices\\Llama-3.2.gguf', true],
  ['/data/images/llama/', true],
  ['/models/whisper-small.gguf', false],
  ['google/gemini-3.1-flash-image', false],
])('a model’s folder doesn’t tell what it can do: %s', (id, can) => {
  expect(isChatModel(id)).toBe(can)
})

it.each([
  ['a vendor', undefined, 5],
  ['a server of the user’s own', 'http://127.0.0.1:9', 35],
])('%s may be silent for long', (_who, server, minutes) => {
  vi.useFakeTimers()
  const end = vi.fn()
  listenFor({ name: 'x', server, end })
  // Stops half a minute short of the limit, then goes half a minute past it: 4.5 and 5.5 minutes
  // for a limit of 5.
  vi.advanceTimersByTime((minutes - 0.5) * 60_000)
  expect(end).not.toHaveBeenCalled()
  vi.advanceTimersByTime(60_000)
  expect(end).toHaveBeenCalledOnce()
  vi.useRealTimers()
})
