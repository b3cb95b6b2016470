/*
 * Exercises the stored provider records through the folder's index: ranks, partial changes, the
 * required base address and refused input. The storage testing module is imported first, for its
 * side effects, so that it runs ahead of the imports below. The table is emptied before each test,
 * so ranks start at 0 again.
 */
import '../../frame/storage/testing.ts'
import { beforeEach, expect, test } from 'vitest'
import type { NewProviderInput } from '../../../contract/index.ts'
import { db } from '../../frame/storage/index.ts'
import { addProvider, listProviders, removeProvider, reorderProviders, updateProvider } from './index.ts'

const openai: NewProviderInput = {
  vendor: 'openai',
  name: 'Mine',
  type: 'cloud',
  defaultModel: 'gpt-4o',
  enabled: true,
}

beforeEach(() => db.exec('DELETE FROM provider_configs'))

const order = () => listProviders().map(({ name, rank }) => `${name} ${rank}`)

test('a new provider comes last, and the user puts them in another order', () => {
  const add = (name: string) => addProvider({ ...openai, name }).id
  const [a, b, c] = [add('a'), add('b'), add('c')]
  expect(order()).toEqual(['a 0', 'b 10', 'c 20'])
  // An unknown id changes no row but still uses up its position: 'nobody' stands at index 1, so a
  // gets 2 × 10 = 20, and b keeps its 10.
  reorderProviders([c, 'nobody', a])
  expect(order()).toEqual(['c 0', 'b 10', 'a 20'])
  // Now c gets rank 10, which b still has. The tie is settled by creation time and then by rowid,
  // so b, added earlier, stays ahead.
  reorderProviders([a, c])
  expect(order()).toEqual(['a 0', 'b 10', 'c 10'])
  for (const id of [a, b, c]) expect(removeProvider(id)).toBe(true)
  // With no rows left the highest rank is null, which counts as -10, so the next provider gets -10
  // + 10 = 0.
  expect(addProvider(openai).rank).toBe(0)
})

test('a change keeps what it leaves out', () => {
  const { id, ...before } = addProvider({ ...openai, baseUrl: 'http://127.0.0.1:1/v1' })
  expect(updateProvider(id, {})).toEqual({ ...before, id, updatedAt: expect.any(String) })
  const cleared = { name: null, defaultModel: null, baseUrl: null, enabled: null }
  expect(updateProvider(id, cleared as never)).toMatchObject({
    ...before,
    baseUrl: null,
    enabled: false,
    updatedAt: expect.any(String),
  })
  expect(updateProvider('nobody', { name: 'x' })).toBeNull()
})

test('a custom provider keeps an address, since its key would go elsewhere', () => {
  const baseUrl = 'http://127.0.0.1:1/v1'
  const { id } = addProvider({ ...openai, vendor: 'custom', baseUrl })
  for (const none of [null, '', ' ']) {
    expect(() => updateProvider(id, { name: 'New', baseUrl: none })).toThrow('needs its base address')
  }
  expect(updateProvider(id, { enabled: false })).toMatchObject({ name: 'Mine', baseUrl, enabled: false })
})

test.each([{ vendor: 'toString' }, { vendor: 'custom' }, { type: 'free' }, { defaultModel: undefined }])(
  'a provider with %o is refused',
  wrong => {
    expect(() => addProvider({ ...openai, ...wrong } as NewProviderInput)).toThrow()
    expect(listProviders()).toEqual([])
  },
)
