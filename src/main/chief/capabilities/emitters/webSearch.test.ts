import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { expect, test } from 'vitest'
import { replaceAddresses } from '../../../../../test/vendors/index.ts'

const asked: (string | null)[] = []
const server = createServer((request, response) => {
  asked.push(new URL(request.url ?? '', 'http://here').searchParams.get('count'))
  const results = asked.length < 3 ? [{ title: 'Tea', url: 'https://tea.example/' }] : []
  response.end(JSON.stringify({ web: { results } }))
})
await new Promise<void>(done => server.listen(0, '127.0.0.1', done))
server.unref()
replaceAddresses({ 'brave-search': `http://127.0.0.1:${(server.address() as AddressInfo).port}` })

await import('../../../frame/storage/testing.ts')
const { setApiKey } = await import('../../../models/keys/index.ts')
const { setSearchConfig } = await import('../../../frame/settings/index.ts')
const { webSearch } = await import('./webSearch.ts')

test('what a search finds is handed on as untrusted sources', async () => {
  await expect(webSearch({ query: 'tea' })).rejects.toThrow('Settings → Connections → Web Search')

  setSearchConfig({ searchProviderId: 'brave' })
  setApiKey('search-brave', 'key')
  const found = await webSearch({ query: ' tea ', count: '3' })
  expect(found).toMatchObject({ query: 'tea', resultCount: 1 })
  expect(found.content).toMatch(
    /^<<<UNTRUSTED.*\n\[SOURCE 1\] Tea — https:\/\/tea\.example\/\n\(no snippet\)\n/s,
  )

  await webSearch({ query: 'tea', count: 'many' })
  expect(asked).toEqual(['3', '5'])
  expect(await webSearch({ query: 'teaa' })).toMatchObject({
    content: expect.stringMatching(/^Nothing was found/),
  })
})
