import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { ChiefAnswer, ChiefMessage } from '../../../../../contract/index.ts'
import { conversations, drafts } from './conversations.ts'
import { openConversation } from './history.ts'
import { send } from './turn.ts'

let answer: () => Promise<ChiefAnswer>
let stored: Pick<ChiefMessage, 'role' | 'content'>[]

beforeEach(() => {
  stored = []
  vi.stubGlobal('tavik', { chief: { getHistory: async () => stored, chat: () => answer() } })
})
afterEach(() => {
  conversations.delete('c')
  vi.unstubAllGlobals()
})

async function write(text: string): Promise<void> {
  await openConversation('c')
  drafts.set('c', text)
  await send('c')
}

const shown = () => conversations.get('c')?.entries.map(entry => [entry.by, entry.text])

const refuse = async () => {
  throw new Error('The database is locked.')
}

test.each([
  ['no chief', async () => ({ error: 'Chief not initialized.' }), 'Chief not initialized.'],
  ['a pause', async () => ({ response: '[ Paused. Resume it. ]' }), 'Paused. Resume it.'],
  ['a failure before it was stored', refuse, 'The database is locked.'],
])('a message that met %s is back in the field', async (_, answered, notice) => {
  answer = answered
  await write('Hello')
  expect(shown()).toEqual([])
  expect(drafts.get('c')).toBe('Hello')
  expect(conversations.get('c')).toMatchObject({ notice, turns: [] })
})

test('a stored message whose turn failed stays, with the reason below', async () => {
  answer = async () => {
    stored = [{ role: 'user', content: 'Hello' }]
    return refuse()
  }
  await write('Hello')
  expect(conversations.get('c')?.entries).toMatchObject([
    { by: 'user', text: 'Hello' },
    { by: 'chief', failure: 'The database is locked.', isLive: false },
  ])
  expect(drafts.get('c')).toBe('')
})

test('what is written during an answer waits in the field', async () => {
  const late = Promise.withResolvers<ChiefAnswer>()
  answer = () => late.promise
  const first = write('First')
  await vi.waitFor(() => expect(conversations.get('c')?.turns).toHaveLength(1))
  drafts.set('c', 'Second')
  await send('c')
  expect(drafts.get('c')).toBe('Second')
  expect(conversations.get('c')?.notice).toContain('still answering')

  late.resolve({ response: 'Done.', actions: [] })
  await first
  expect(shown()).toEqual([
    ['user', 'First'],
    ['chief', 'Done.'],
  ])
  expect(conversations.get('c')?.notice).toBeNull()
})
