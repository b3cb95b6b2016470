/*
 * Checks what is stored of conversations with the chief: pages of history, meetings told in them,
 * titles, renaming and deleting, and the summary of capability use. The tests share one database,
 * and after each of them the rows of sessions and messages are deleted and the real clock returns.
 * The capability log isn't emptied. Messages to the windows go to a mock, so that a test can tell
 * whether and when they were sent.
 */
import '../../frame/storage/testing.ts'

import { afterEach, expect, test, vi } from 'vitest'
import { broadcastToRenderer } from '../../frame/messages/index.ts'
import { db, writeWaiting } from '../../frame/storage/index.ts'
import {
  deleteChiefSession,
  getCapabilityQuerySummary,
  getMostRecentChiefSession,
  insertChiefMessage,
  insertWhenRoom,
  listChiefMessages,
  listChiefMessagesBefore,
  listChiefSessions,
  noteDecision,
  renameChiefSession,
  settleMeeting,
  tellMeeting,
  workOfGoal,
} from './index.ts'

// Vitest lifts this above the imports, so the modules under test get the mock too. The rest of the
// module stays real.
vi.mock(import('../../frame/messages/index.ts'), async original => ({
  ...(await original()),
  broadcastToRenderer: vi.fn(),
}))

afterEach(() => {
  vi.useRealTimers()
  db.exec('DELETE FROM chief_sessions; DELETE FROM chief_conversations')
})

test('history is read in pages without a gap, however fast its messages came and even if the clock went back', () => {
  // The clock stands still, so 45 messages come at one instant and the last five an hour earlier.
  // Pages are cut by `createdAt`: equal or falling times would lose or repeat messages at the
  // edge.
  vi.useFakeTimers({ now: new Date('2030-01-01T12:00:00.000Z') })
  const contents = Array.from({ length: 50 }, (_, index) => String(index))
  contents.forEach((content, index) => {
    if (index === 45) vi.setSystemTime('2030-01-01T11:00:00.000Z')
    insertChiefMessage('s', index % 2 ? 'assistant' : 'user', content)
  })
  const latest = listChiefMessages('s')
  const earlier = listChiefMessagesBefore('s', latest[0]?.createdAt ?? '')
  // A page holds 40 messages unless told otherwise, which leaves 10 of the 50 for the earlier one.
  expect([earlier.length, latest.length]).toEqual([10, 40])
  expect([...earlier, ...latest].map(message => message.content)).toEqual(contents)

  const [first] = earlier
  expect(first).toEqual({
    id: expect.any(String),
    sessionId: 's',
    role: 'user',
    content: '0',
    inputMode: 'text',
    createdAt: '2030-01-01T12:00:00.000Z',
  })
  // The conversation's last use is the time given to its last message, not what the clock said
  // after going back.
  expect(listChiefSessions()).toMatchObject([
    { id: 's', createdAt: first?.createdAt, updatedAt: latest.at(-1)?.createdAt, messageCount: 50 },
  ])
})

test('the latest news of a meeting stands alone, and keeps what the user has chosen', () => {
  const item = { what: 'Send it', who: null, when: null, suggestedAgentId: null, suggestedAgentName: null }
  const files = { transcriptPath: null, minutesPath: null }
  const done = {
    status: 'done',
    title: 'Lamps',
    actionItems: [item],
    summaryLine: 'Ready.',
    ...files,
  } as const
  tellMeeting('s', { meetingId: 'm', status: 'error', title: 'Plan', error: 'Gone.' })
  // The same meeting is told twice, first as failed, then as done. The second message takes the
  // place of the first.
  tellMeeting('s', { meetingId: 'm', ...done })
  const told = () => listChiefMessages('s').map(({ event }) => event)
  expect(told()).toMatchObject([{ type: 'meeting', end: done, isSettled: false }])
  // The user has said nothing here, so the meeting's title names the conversation.
  expect(listChiefSessions()).toMatchObject([{ defaultTitle: 'Lamps' }])
  settleMeeting('m')
  // Telling the same meeting again must not undo that the user has settled it.
  tellMeeting('s', { meetingId: 'm', ...done })
  expect(told()).toMatchObject([{ isSettled: true }])
  // Not every model that reads the conversation may know what was said there.
  expect(listChiefMessages('s')[0]?.content).not.toMatch(/Lamps|Ready|Send/)
})

test('windows hear of what is stored once it is, also where the disk is full only at the end', () => {
  // The real function is kept, because the spy below replaces it on `db` and still has to call it.
  const { transaction } = db
  // The next transaction does all its work and then fails as on a full disk, so it is rolled back
  // after the last statement. This holds for one call, later ones are real.
  const fillDisk = () =>
    vi.spyOn(db, 'transaction').mockImplementationOnce(work =>
      transaction(() => {
        work()
        throw Object.assign(new Error('full'), { code: 'ENOSPC' })
      }),
    )
  const told = vi.mocked(broadcastToRenderer)
  // Earlier tests have sent messages too, and their calls would count here.
  told.mockClear()
  fillDisk()
  // This doesn't throw: the message waits until there is room. `tellMeeting` below passes the
  // error on instead.
  insertWhenRoom('s', 'A long answer', {})
  fillDisk()
  expect(() => tellMeeting('s', { meetingId: 'm', status: 'error', title: 'Plan', error: 'Gone.' })).toThrow()
  expect(told).not.toHaveBeenCalled()
  writeWaiting()
  // One message for the answer that had waited. The meeting that failed is neither stored nor
  // told.
  expect(told).toHaveBeenCalledOnce()
  expect(listChiefMessages('s')).toMatchObject([{ content: 'A long answer' }])
})

test('one damaged message hides neither the list of conversations, nor a decision, nor whose work a goal quotes', () => {
  insertChiefMessage('s', 'assistant', 'Hello')
  // This is no valid JSON. It is set before the calls below, so that each of them comes across the
  // damaged row.
  db.exec("UPDATE chief_conversations SET event_json = '{'")
  tellMeeting('s', { meetingId: 'm', status: 'error', title: 'Plan', error: 'Gone.' })
  noteDecision('s', 'token')
  expect(listChiefSessions()).toMatchObject([{ defaultTitle: 'Plan', messageCount: 2 }])
  // A task's report asks for it, and would be lost.
  expect(workOfGoal('s', 'Read')).toBeUndefined()
})

test('a message carries its actions only when there are some that can be read', () => {
  const actions = [{ id: 'notes.add', status: 'done' as const, readExcerpt: 'text' }]
  insertChiefMessage('s', 'assistant', 'a', { actions })
  const broken = insertChiefMessage('s', 'assistant', 'b', { actions })
  db.run("UPDATE chief_conversations SET actions_json = '[{' WHERE id = ?", [broken])
  insertChiefMessage('s', 'assistant', 'c', { actions: [] })
  // The second message has lost its actions to damaged JSON, the third had an empty list. Both are
  // listed without any.
  expect(listChiefMessages('s').map(message => message.actions)).toEqual([actions, undefined, undefined])
  // `toEqual` doesn't tell a missing property from an undefined one, so this is checked by itself.
  expect(listChiefMessages('s', 1)[0]).not.toHaveProperty('actions')
})

// White space shrinks to single spaces and the title ends after 40 characters. A space in 40th
// place goes before the ellipsis is set, and an emoji counts as one character though it takes two
// units of a string.
test.each([
  ['  What \n\t is  this? ', 'What is this?'],
  ['x'.repeat(40), 'x'.repeat(40)],
  ['x'.repeat(41), `${'x'.repeat(40)}…`],
  [`${'x'.repeat(39)} yz`, `${'x'.repeat(39)}…`],
  ['🙂'.repeat(41), `${'🙂'.repeat(40)}…`],
  [' \n ', 'Empty conversation'],
])('a conversation that begins with %j is called %j', (words, title) => {
  insertChiefMessage('s', 'assistant', 'Hello')
  expect(listChiefSessions()[0]?.defaultTitle).toBe('Empty conversation')
  insertChiefMessage('s', 'user', words)
  // The first message of the user decides, even a blank one: in the last case the title stays
  // "Empty conversation" in spite of this.
  insertChiefMessage('s', 'user', 'More')
  expect(listChiefSessions()[0]?.defaultTitle).toBe(title)
})

test('conversations are renamed and deleted, and the one used last comes first', () => {
  expect(getMostRecentChiefSession()).toBe(null)
  vi.useFakeTimers()
  // "a" is used again after "b", so it comes first by its last use, not by when it began.
  for (const session of ['a', 'b', 'a']) {
    vi.advanceTimersByTime(1000)
    insertChiefMessage(session, 'user', 'Hi')
  }
  renameChiefSession('a', '  Plans ')
  expect(listChiefSessions()).toMatchObject([
    { id: 'a', title: 'Plans', defaultTitle: 'Hi', messageCount: 2 },
    { id: 'b', title: null },
  ])
  // A blank title takes the given one away, and the default shows again.
  renameChiefSession('a', '  ')
  expect(listChiefSessions()[0]?.title).toBe(null)

  expect(getMostRecentChiefSession()).toBe('a')
  expect(deleteChiefSession('a')).toEqual({ deletedMessages: 2 })
  // Deleting what is already gone is no error, it just finds nothing.
  expect(deleteChiefSession('a')).toEqual({ deletedMessages: 0 })
  expect([getMostRecentChiefSession(), listChiefMessages('a')]).toEqual(['b', []])
})

test('the summary counts what was looked for in this workspace since the given time', () => {
  // The rows are written directly, since `noteCapabilityUse` takes the time from the clock and
  // stores one title per row.
  const log = (workspace: string, time: string, titles: string[]) =>
    db.run(
      `INSERT INTO capability_query_log
       (id, workspace_id, chief_agent_id, user_request, query_intent, top_record_titles, timestamp)
       VALUES (?, ?, 'chief', '', '', ?, ?)`,
      [crypto.randomUUID(), workspace, JSON.stringify(titles), time],
    )
  const since = '2030-01-02T00:00:00.000Z'
  // An entry at exactly the given time counts.
  log('w', since, ['B', 'A'])
  log('w', '2030-01-03T00:00:00.000Z', ['A', ...'cdefghijk'])
  log('w', '2030-01-01T00:00:00.000Z', ['old'])
  log('other', since, ['theirs'])
  // Eleven different titles were logged and ten are shown, so "k" drops out. Equal counts keep the
  // order in which they first came, hence "B" before "c".
  const topRecordTitles = ['A (×2)', 'B (×1)', ...[...'cdefghij'].map(title => `${title} (×1)`)]
  expect(getCapabilityQuerySummary('w', since)).toEqual({ totalQueries: 2, topRecordTitles })
})
