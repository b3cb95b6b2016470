/*
 * Checks that `useTitles` reads the stored titles again once the user first speaks in a
 * conversation the chief opened.
 */
import { act } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { renderHook } from '../../../../shared/testing.tsx'
import { addEntry, conversations, newConversation } from '../talk/conversations.ts'
import { useTitles } from './useTitles.ts'

afterEach(() => vi.unstubAllGlobals())

test('a conversation is called after its user’s first words, though it began without them', async () => {
  let defaultTitle = 'Empty conversation'
  const listSessions = async () => [{ id: 'talk', title: null, defaultTitle }]
  vi.stubGlobal('tavik', { chief: { listSessions } })
  const at = '2026-03-01T10:00:00.000Z'
  conversations.set('talk', newConversation)
  addEntry('talk', { id: '1', at, by: 'chief', text: 'The minutes are ready.' })
  const view = await renderHook(useTitles, 'talk')
  expect(view.now().titles.get('talk')).toBe('Empty conversation')

  // The stored title changes first; the hook asks for it only when the user's entry turns its
  // `stand` from "talk false" to "talk true".
  defaultTitle = 'Send them'
  await act(async () => addEntry('talk', { id: '2', at, by: 'user', text: 'Send them' }))
  expect(view.now().titles.get('talk')).toBe('Send them')
})
