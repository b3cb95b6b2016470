/*
 * Tests memory entries against a real table, partly by calling the functions and partly through
 * the registered handlers. The helper `set` calls `setMemory` directly and so adds no events,
 * which the last test relies on when it expects exactly two. The clock is faked and only moves
 * when `set` pushes it, so the order of updates is fixed.
 */
import '../../frame/storage/testing.ts'

import { beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { listEvents } from '../../frame/events/index.ts'
import { db } from '../../frame/storage/index.ts'
import { registerMemoryEntryHandlers } from './channels.ts'
import { getMemory, getMemoryContext, listMemory, setMemory } from './entries.ts'

registerMemoryEntryHandlers()

const WS = 'ws-default'
const set = (key: string, value: unknown, agentId?: string) => {
  // Gives each entry its own `updatedAt`, by which lists are sorted.
  vi.advanceTimersByTime(1000)
  return setMemory({ workspaceId: WS, key, value, scope: agentId ? 'agent' : 'global', agentId })
}

beforeEach(() => {
  db.exec('DELETE FROM memory_entries')
  // Only `Date` is faked; real timers keep running for the asynchronous requests.
  vi.useFakeTimers({ toFake: ['Date'] })
  // Vitest runs a function returned from `beforeEach` after the test.
  return () => vi.useRealTimers()
})

test.each([
  [1.5, 'number', '1.5'],
  [false, 'boolean', 'false'],
  [['a'], 'object', '["a"]'],
  ['1', 'string', '"1"'],
  [null, 'string', 'null'],
])('%j is kept as a %s', (given, valueType, value) => {
  expect(set('k', given)).toMatchObject({ valueType, value })
  expect(getMemoryContext(WS)).toEqual({ k: given })
})

test('a key has one entry in each scope and for each agent', () => {
  const first = set('tone', 'formal')
  const second = set('tone', 'warm')
  // The id and `createdAt` stay those of the first entry, since an update leaves them alone.
  expect(second).toEqual({ ...first, value: '"warm"', updatedAt: second.updatedAt })
  expect(second.updatedAt).not.toBe(first.updatedAt)
  set('tone', 'brief', 'a1')
  set('tone', 'long', 'a2')
  expect(listMemory(WS).map(entry => entry.value)).toEqual(['"long"', '"brief"', '"warm"'])
  expect(getMemory(WS, 'tone')?.value).toBe('"warm"')
  expect(getMemory(WS, 'tone', 'agent', 'a1')?.value).toBe('"brief"')
})

test('an agent knows what all share and its own; of two values the one set earlier holds', () => {
  set('tone', 'formal')
  set('tone', 'brief', 'a1')
  set('secret', 'x', 'a2')
  // The list is "brief", "formal", newest first, and in `Object.fromEntries` the last pair with a
  // key wins.
  expect(getMemoryContext(WS, 'a1')).toEqual({ tone: 'formal' })
  // Setting it again makes "formal" the newer one, so now "brief" comes last and wins.
  set('tone', 'formal')
  expect(getMemoryContext(WS, 'a1')).toEqual({ tone: 'brief' })
})

test('a page that leaves out the key overwrites nothing', async () => {
  set('tone', 'formal')
  const input = { workspaceId: WS, value: 'x', scope: 'global' } as Parameters<typeof setMemory>[0]
  await expect(request('memory:set', input)).rejects.toThrow()
  expect(getMemoryContext(WS)).toEqual({ tone: 'formal' })
})

test('setting and deleting are announced once each', async () => {
  const { id } = await request('memory:set', { workspaceId: WS, key: 'k', value: 1, scope: 'global' })
  expect(await request('memory:delete', id)).toBe(true)
  expect(await request('memory:delete', id)).toBe(false)
  expect(listEvents(WS)).toMatchObject([
    { type: 'MemoryDeleted', payload: { key: 'k' } },
    { type: 'MemorySet', payload: { key: 'k', scope: 'global' } },
  ])
})
