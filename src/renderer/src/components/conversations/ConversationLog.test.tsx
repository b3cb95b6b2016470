/*
 * Checks the list of conversations against a fake `window.tavik.chief`. The fake reads and
 * replaces the shared `sessions`, so a rename or deletion shows when the list is next loaded. The
 * tests find controls by their registry ids, act on them by DOM events or through the registry,
 * and then look at the text of the rows and at the callback mocks.
 */
import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { getControl } from '../../../shared/index.ts'
import { render } from '../../../shared/testing.tsx'
import { C } from '../../palette.ts'
import { ConversationLog } from './ConversationLog.tsx'

let sessions: { id: string; title: string | null; messageCount: number }[]
const calls = { onOpen: vi.fn(), onClose: vi.fn(), onRenamed: vi.fn(), onDeleted: vi.fn() }

beforeEach(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {})
  vi.stubGlobal('matchMedia', () => ({ matches: true, addEventListener() {}, removeEventListener() {} }))
  sessions = [
    { id: 'a', title: 'Lamps', messageCount: 1 },
    { id: 'b', title: null, messageCount: 2 },
  ]
  const chief = {
    listSessions: async () =>
      sessions.map(each => ({ ...each, defaultTitle: 'Hello', updatedAt: '2026-03-01T10:00:00.000Z' })),
    async renameSession(id: string, title: string) {
      // An empty title is stored as null, which brings the default title `Hello` back to the row.
      sessions = sessions.map(each => (each.id === id ? { ...each, title: title || null } : each))
    },
    async deleteSession(id: string) {
      sessions = sessions.filter(each => each.id !== id)
      return { ok: true, deletedMessages: 1 }
    },
  }
  vi.stubGlobal('tavik', { chief })
})
afterEach(() => {
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
  // These mocks are made once for the whole file, so their calls would otherwise count in the next
  // test.
  for (const call of Object.values(calls)) call.mockClear()
})

const control = (id: string) => getControl(`conversationLog.${id}`)
const element = (id: string) => control(id)?.getEl() as HTMLElement
const click = (id: string) => act(async () => element(id).click())
const fill = (id: string, text: string) => act(async () => control(id)?.invoke(text))
const press = (id: string, key: string) =>
  act(async () => {
    element(id).dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }))
  })
const row = (id: string) => element(`ctrl-2.${id}`).textContent
const open = () => render(<ConversationLog {...calls} activeSessionId="a" C={C} />)

test('a row says what it is, and only a press beside its buttons opens it', async () => {
  const { page } = await open()
  expect(page.textContent).toContain('Conversations · 2')
  expect(row('a')).toMatch(/^Lamps.* · 1 messageACTIVE/)
  expect(row('b')).toMatch(/^Helloauto.* · 2 messagesRENAME/)
  // Puts row b into renaming; a click on that row must then not open the conversation.
  await click('rename.b')
  await click('ctrl-2.b')
  expect(calls.onOpen).not.toHaveBeenCalled()
  await click('ctrl-2.a')
  expect(calls.onOpen).toHaveBeenCalledExactlyOnceWith('a')
})

// Enter or SAVE can also cost the field its focus, and leaving the field renames too, so a second
// rename would show in the count. The name is trimmed on the way: blanks alone arrive as an empty
// title, and the row falls back to its default one.
test.each([
  ['Enter', () => press('rename-input.a', 'Enter'), ' New '],
  ['SAVE', () => click('rename-save.a'), 'New'],
  ['leaving the field', () => act(async () => element('rename-input.a').blur()), 'New'],
  ['Enter with nothing in it', () => press('rename-input.a', 'Enter'), '  '],
])('%s renames, once', async (_, end, text) => {
  await open()
  await click('rename.a')
  expect(document.activeElement).toBe(element('rename-input.a'))
  await fill('rename-input.a', text)
  await end()
  expect(calls.onRenamed).toHaveBeenCalledExactlyOnceWith('a', text.trim())
  expect(row('a')).toMatch(text.trim() ? /^New/ : /^Helloauto/)
})

test('Escape keeps the old name', async () => {
  await open()
  await click('rename.a')
  await fill('rename-input.a', 'New')
  await press('rename-input.a', 'Escape')
  expect(row('a')).toMatch(/^Lamps/)
  expect(calls.onRenamed).not.toHaveBeenCalled()
})

test('a conversation is deleted once that is confirmed, and a refusal stands in the question', async () => {
  await open()
  await click('delete.a')
  // The first call fails, and the question must stay open for another try.
  const remove = vi
    .spyOn(window.tavik.chief, 'deleteSession')
    .mockRejectedValueOnce(new Error('It is locked.'))
  await click('delete-confirm')
  expect(document.querySelector('[role="alert"]')?.textContent).toBe('It is locked.')
  expect(calls.onDeleted).not.toHaveBeenCalled()

  // Settled by hand, so that the disabled buttons can be seen while the deletion is still under
  // way.
  const late = Promise.withResolvers<{ ok: true; deletedMessages: number }>()
  remove.mockReturnValueOnce(late.promise)
  await click('delete-confirm')
  expect(control('delete-confirm')?.readState()).toMatchObject({ enabled: false, text: 'DELETING…' })
  expect(control('cancel')?.readState()).toMatchObject({ enabled: false })
  // The mocked call doesn't touch the list, so the conversation is taken out here before the
  // answer comes.
  sessions = sessions.slice(1)
  await act(async () => late.resolve({ ok: true, deletedMessages: 1 }))
  expect(calls.onDeleted).toHaveBeenCalledExactlyOnceWith('a')
  // The question may leave the page a little after the deletion ends, hence the polling.
  await expect.poll(() => control('delete-confirm')).toBeUndefined()
  expect(control('ctrl-2.a')).toBeUndefined()
})
