/*
 * Checks which capabilities are listed and may start a workflow, and how a sample answer yields
 * its list and identifying field. Nothing real is called: each test that needs the bridge first
 * puts its own platforms object on window, and the code under test reads it from there at the time
 * of the call. The tables pair an input with its expected result, and many rows exist to fix the
 * order in which the rules apply.
 */
import { expect, test, vi } from 'vitest'
import { isResolvedTriggerCandidate, type ResolvedCapability, resolveCapabilities } from './capabilities.ts'
import { takeSample } from './sample.ts'

/**
 * The defaults match no rule, so a row's result comes from its name and from what it overrides.
 */
const capability = (name: string, more: Partial<ResolvedCapability> = {}): ResolvedCapability => ({
  name,
  description: '',
  readOnly: false,
  destructive: false,
  source: 'mcp',
  ...more,
})

// The rows pin precedence. A destructive mark beats the reading name "list_rows", and
// "address_lookup" is refused despite readOnly because its name begins with "add". In the rows
// called "recent", only the mark or the description can decide.
test.for([
  [capability('watch', { source: 'hybrid' }), true],
  [capability('list_rows', { destructive: true }), false],
  [capability('address_lookup', { readOnly: true }), false],
  [capability('recent', { readOnly: true }), true],
  [capability('search_issues'), true],
  [capability('recent', { description: 'Reads the newest threads' }), true],
  [capability('recent', { description: 'What is new' }), false],
  [capability('me.messages.get', { readOnly: true, source: 'rest' }), false],
] as const)('%j can start a workflow: %s', ([given, expected]) => {
  expect(isResolvedTriggerCandidate(given)).toBe(expected)
})

/**
 * Replaces the whole tavik object, so nothing served by an earlier call remains unless it is
 * passed in again.
 */
function serve(platforms: Record<string, unknown>) {
  Object.assign(window, { tavik: { platforms } })
}

test('tools come first, and actions of the same name are left out', async () => {
  serve({
    mcpListEndpoints: async () => [{ mcpVerified: true }],
    mcpListTools: async () => ({
      ok: true,
      tools: [{ name: 'send', description: '', annotations: { destructiveHint: true } }],
    }),
    listRestActions: async () => [
      { name: 'send', description: '', safety: 'destructive' },
      { name: 'list', description: '', safety: 'read_only' },
    ],
  })
  const names = async (service: string, all: boolean) =>
    (await resolveCapabilities('c', service, all)).map(({ name, source }) => `${name} ${source}`)
  // The action 'send' gives way to the tool of that name. With 'gmail' and true, the watched inbox
  // replaces the REST actions altogether, so 'list' is missing from the last result.
  expect(await names('github', true)).toEqual(['send mcp', 'list rest'])
  expect(await names('gmail', false)).toEqual(['send mcp', 'list rest'])
  expect(await names('gmail', true)).toEqual(['send mcp', 'gmail_watch_inbox hybrid'])
})

test('a step is offered the tools of named servers, too, and a trigger is not', async () => {
  const offered: Record<string, string[]> = { own: ['list'], crm: ['list', 'find'] }
  serve({
    mcpListEndpoints: async () => ['crm', 'mine'].map(productId => ({ productId, mcpVerified: true })),
    // The connection's own server is asked for with an undefined product, which the default turns
    // into 'own'. The product is returned as the description, so the results show which server a
    // tool came from.
    mcpListTools: async (_: string, product = 'own') => ({
      ok: true,
      tools: offered[product]?.map(name => ({ name, description: product })),
    }),
    listRestActions: async () => [],
  })
  const names = async (all: boolean) =>
    (await resolveCapabilities('c', 'mine', all)).map(({ name, description }) => `${description} ${name}`)
  // 'mine' is the service itself and isn't asked a second time by name. The 'list' of crm is
  // dropped because the own server, which comes first, already has one.
  expect([await names(false), await names(true)]).toEqual([['own list', 'crm find'], ['own list']])
  // One that gives no answer holds up none of the others.
  vi.useFakeTimers()
  const { platforms } = window.tavik
  const list = platforms.mcpListTools
  // With a product the promise never settles, so only the time limit can end the wait.
  const silent = (id: string, product?: string) => (product ? new Promise(() => {}) : list(id))
  serve({ ...platforms, mcpListTools: silent })
  // Not awaited yet, since the clock has to be moved first. The fake timers must already be on,
  // because the limit of 5000 ms is set during this call; 6000 takes it past that.
  const without = names(false)
  await vi.advanceTimersByTimeAsync(6000)
  vi.useRealTimers()
  expect(await without).toEqual(['own list'])
})

// A text id beats a numeric one, so "message_id" wins over "id": 7. Next come names ending in _id
// or Id, then a known numeric id, then the first plain field. A lone object counts as a list of
// one.
test.for([
  ['{"items":[{"id":7,"message_id":"m","at":{}},{"id":8}]}', ['id', 'message_id'], 'message_id'],
  ['[{"title":"t","threadId":"x"}]', ['title', 'threadId'], 'threadId'],
  ['{"name":"only"}', ['name'], 'name'],
  ['{"at":{},"number":4}', ['number'], 'number'],
  ['[{"title":"Lamp","id":7}]', ['title', 'id'], 'id'],
  ['["a","b"]', [], undefined],
  ['Nothing new.', [], undefined],
] as const)('in %s an item is known by its %s', async ([text, fields, guess]) => {
  serve({ mcpCallTool: async () => ({ ok: true, text }) })
  // Rows without a guess check the fields alone.
  expect(await takeSample('c', 'list')).toMatchObject({ fields, ...(guess && { guess }) })
})

// An empty list is named only if no filled one exists, as with "tickets": []. An answer that has
// an id of its own is one entry, so its labels aren't taken for the list, and neither are lists of
// lists.
test.for([
  ['{"entities":[{"name":"Ann"}],"relations":[]}', 'entities', 'name'],
  ['{"total":1,"tickets":[{"number":7,"title":"Lamp"}]}', 'tickets', 'number'],
  ['{"total":0,"tickets":[]}', 'tickets', undefined],
  ['{"id":7,"labels":[{"name":"new"}]}', undefined, 'id'],
  ['{"one":[["a"]],"two":[["b"]]}', undefined, undefined],
] as const)('%s has its entries in %s, each known by its %s', async ([text, listField, guess]) => {
  serve({ mcpCallTool: async () => ({ ok: true, text }) })
  const sample = await takeSample('c', 'list')
  expect([sample.listField, sample.guess]).toEqual([listField, guess])
})

test('a refused sample says why', async () => {
  serve({ mcpCallTool: async () => ({ ok: false, error: 'The tool writes.' }) })
  expect((await takeSample('c', 'send')).text).toBe('Error: The tool writes.')
})
