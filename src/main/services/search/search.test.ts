import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { text } from 'node:stream/consumers'
import { beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { replaceAddresses } from '../../../../test/vendors/index.ts'

/** One server that answers for both vendors, and knows one key of each. */
const KEYS = { brave: 'BSA-right', tavily: 'tvly-right' }
const asked: string[] = []
let found: readonly object[] = []
let answer: ((response: ServerResponse) => void) | null = null

async function serve(incoming: IncomingMessage, response: ServerResponse): Promise<void> {
  const { method, url = '', headers } = incoming
  asked.push(`${method} ${url} ${await text(incoming)}`.trim())
  if (answer) return answer(response)
  const isBrave = url.startsWith('/brave/res/v1/web/search?')
  const isTavily = method === 'POST' && url === '/tavily/search'
  const known = isBrave
    ? headers['x-subscription-token'] === KEYS.brave
    : headers.authorization === `Bearer ${KEYS.tavily}`
  const body = isBrave ? { type: 'search', web: { results: found } } : { results: found }
  const refused = isBrave ? 422 : 401
  const query = new URL(url, 'http://x').searchParams.get('q') ?? ''
  const isTooLong = query.length > 400 || query.split(/\s+/).length > 50
  response
    .writeHead(isBrave || isTavily ? (known && !isTooLong ? 200 : refused) : 404)
    .end(JSON.stringify(body))
}

const server = createServer((incoming, response) => void serve(incoming, response))
await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
server.unref()
const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`
replaceAddresses({ 'brave-search': `${url}/brave`, tavily: `${url}/tavily` })

await import('../../frame/storage/testing.ts')
const { getApiKey, deleteApiKey, setApiKey } = await import('../../models/keys/index.ts')
const { setSearchConfig } = await import('../../frame/settings/index.ts')
const { registerSearchHandlers, webSearch } = await import('./index.ts')
registerSearchHandlers()

function choose(searchProviderId: keyof typeof KEYS | null, key?: string): void {
  setSearchConfig({ searchProviderId })
  if (key) setApiKey(`search-${searchProviderId}`, key)
}

beforeEach(() => {
  answer = null
  found = []
  asked.length = 0
  deleteApiKey('search-brave')
  deleteApiKey('search-tavily')
})

test.each(['tea '.repeat(90), '茶'.repeat(900), 'Donaudampfschifffahrt '.repeat(30)])(
  'a long query is cut',
  async query => {
    choose('brave', KEYS.brave)
    expect(await webSearch(query)).toEqual({ success: true, results: [] })
  },
)

test('a search gives the pages that were found, as plain text', async () => {
  found = [
    { title: 'No address' },
    {
      title: '<b>One</b> &amp; all',
      url: 'https://one.example',
      description: '1 < 2, <strong>really</strong>',
    },
    { title: null, url: 'https://two.example', description: 'a <> b <i' },
    { title: 'Three', url: 'https://three.example' },
  ]
  choose('brave', KEYS.brave)
  expect(await webSearch(' tea & cake ')).toEqual({
    success: true,
    results: [
      { title: 'One &amp; all', url: 'https://one.example', description: '1 really' },
      { title: '', url: 'https://two.example', description: 'a <> b <i' },
      { title: 'Three', url: 'https://three.example', description: '' },
    ],
  })
  found = [{ title: 'T', url: 'https://t.example', content: 'From <em>there</em>' }, ...found]
  choose('tavily', KEYS.tavily)
  expect(await webSearch('tea', { count: 1 })).toEqual({
    success: true,
    results: [{ title: 'T', url: 'https://t.example', description: 'From there' }],
  })
  expect(asked).toEqual([
    'GET /brave/res/v1/web/search?q=tea%20%26%20cake&count=5',
    'POST /tavily/search {"query":"tea","max_results":1}',
  ])
})

test('the number of results stays within bounds', async () => {
  choose('brave', KEYS.brave)
  for (const count of [0, -3, 20, 2.5, Number.NaN]) await webSearch('x', { count })
  expect(asked.map(line => line.split('count=')[1])).toEqual(['1', '1', '8', '2', '1'])
})

const json = (status: number, body: string) => (response: ServerResponse) =>
  void response.writeHead(status).end(body)

test.each([
  ['nothing to look for', () => choose('brave', KEYS.brave), ' ', /^empty query$/],
  ['no provider', () => choose(null), 'x', /^NO_SEARCH_PROVIDER — no web-search provider is selected/],
  ['no key', () => choose('tavily'), 'x', /^NO_SEARCH_KEY — no API key is configured for Tavily /],
  [
    'a wrong key',
    () => choose('tavily', 'tvly-old'),
    'x',
    /^Tavily HTTP 401 — the API key was rejected; check/,
  ],
  [
    'too many searches',
    () => fails(json(429, '{}')),
    'x',
    /^Brave Search HTTP 429 — too many searches; wait/,
  ],
  ['a fault there', () => fails(json(500, '{}')), 'x', /^Brave Search HTTP 500$/],
  ['another answer', () => fails(json(200, '<html>')), 'x', /^search provider returned unparseable JSON$/],
  ['a break', () => fails(response => response.write('{', () => response.destroy())), 'x', /broke off/],
  ['no connection', () => fails(response => response.destroy()), 'x', /^Brave Search can't be reached/],
])('a search that fails says why: %s', async (_name, prepare, query, error) => {
  prepare()
  expect(await webSearch(query)).toEqual({ success: false, error: expect.stringMatching(error) })
})

test('the key goes to no other host', async () => {
  const elsewhere = `http://localhost:${new URL(url).port}/elsewhere`
  fails(response => response.writeHead(302, { location: elsewhere }).end())
  expect(await webSearch('x')).toEqual({ success: false, error: 'Brave Search HTTP 302' })
  expect(asked).toHaveLength(1)
})

function fails(how: (response: ServerResponse) => void): void {
  choose('brave', KEYS.brave)
  answer = how
}

test('a provider that falls silent is given up after ten seconds', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  try {
    const silent = new Promise<void>(resolve => fails(response => response.write('{', () => resolve())))
    const search = webSearch('x')
    await silent
    vi.advanceTimersByTime(10_000)
    expect(await search).toEqual({ success: false, error: 'search timed out after 10000ms' })
  } finally {
    vi.useRealTimers()
  }
})

test('a new key counts once a search has succeeded with it; until then the former one stays', async () => {
  const status = async () => {
    const { selectedId, providers } = await request('websearch:status')
    return [selectedId, ...providers.filter(({ hasKey }) => hasKey).map(({ id }) => id)]
  }
  choose(null)
  expect(await request('websearch:setKey', 'brave', ` ${KEYS.brave} `)).toEqual({ success: true })
  expect(await status()).toEqual(['brave', 'brave'])

  const rejected = { success: false, error: expect.stringMatching(/the API key was rejected/) }
  expect(await request('websearch:setKey', 'brave', 'BSA-wrong')).toEqual(rejected)
  expect(await request('websearch:setKey', 'tavily', 'tvly-wrong')).toEqual(rejected)
  expect(await request('websearch:setKey', 'brave', ' ')).toEqual({ success: false, error: 'Key is empty' })
  expect(await status()).toEqual(['brave', 'brave'])
  expect(getApiKey('search-brave')).toBe(KEYS.brave)

  const unknown = { success: false, error: "Unknown search provider 'x'" }
  expect(await request('websearch:setKey', 'x', 'key')).toEqual(unknown)
  expect(await request('websearch:select', 'x')).toEqual(unknown)
  expect(await request('websearch:select', 'tavily')).toEqual({ success: true })
  expect(await request('websearch:clearKey', 'brave')).toEqual({ success: true })
  expect(await status()).toEqual(['tavily'])
})
