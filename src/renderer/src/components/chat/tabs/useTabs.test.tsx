/*
 * Runs useTabs against a stubbed `window.tavik` and checks which conversations have tabs after
 * beginning, closing and a late answer at the start. Drafts live outside the hook, so each test
 * deletes the one it leaves; otherwise the next start would open its conversation as well.
 */
import { act } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { renderHook } from '../../../../shared/testing.tsx'
import { drafts } from '../talk/conversations.ts'
import { useTabs } from './useTabs.ts'

afterEach(() => vi.unstubAllGlobals())

test('whoever presses for a new conversation types on in it, and it stays the only one', async () => {
  const hello = { id: '1', role: 'user', content: 'Hello', createdAt: '2026-03-01T10:00:00.000Z' }
  // Never settles, so the request for a turn stays pending throughout the test.
  const late = () => new Promise(() => {})
  const chief = {
    getMostRecentSession: async () => 'earlier',
    getHistory: async () => [hello],
    getTurn: late,
  }
  vi.stubGlobal('tavik', { chief, workspaces: { list: async () => ({ activeRoot: '/', workspaces: [] }) } })
  const view = await renderHook(useTabs, undefined)
  const shown = () => view.now().all.map(({ conversation }) => conversation)
  expect(shown()).toEqual(['earlier'])

  act(() => view.now().begin())
  // The first new conversation is still empty and has no draft, so the second press shows it again
  // and adds no tab.
  act(() => view.now().begin())
  const { active } = view.now()
  expect(shown()).toEqual(['earlier', active])

  // A draft makes the conversation a used one, so the next press adds a tab.
  drafts.set(String(active), 'Buy lamps')
  act(() => view.now().begin())
  expect(shown()).toEqual(['earlier', active, view.now().active])

  // What was typed in a closed one is there again in the next.
  act(() => view.now().close(String(active)))
  act(() => view.now().begin())
  expect(drafts.get(String(view.now().active))).toBe('Buy lamps')
  drafts.delete(String(view.now().active))

  // Closing the last tab begins another conversation, so one is left.
  for (const conversation of shown()) act(() => view.now().close(conversation))
  expect(shown()).toEqual([view.now().active])
})

test('who begins a conversation before the latest one is known stays in it', async () => {
  const { promise, resolve } = Promise.withResolvers<string>()
  const chief = { getMostRecentSession: () => promise, getHistory: async () => [], getTurn: async () => null }
  vi.stubGlobal('tavik', { chief, workspaces: { list: async () => ({ activeRoot: '/' }) } })
  const view = await renderHook(useTabs, undefined)
  act(() => view.now().begin())
  const { active } = view.now()
  // Without this draft the conversation would count as unused, and opening `earlier` would take
  // over its tab.
  drafts.set(String(active), 'Buy lamps')
  await act(async () => resolve('earlier'))
  expect(view.now()).toMatchObject({ active, all: [{ conversation: active }, { conversation: 'earlier' }] })
  drafts.delete(String(active))
})
