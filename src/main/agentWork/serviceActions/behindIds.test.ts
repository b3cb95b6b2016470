import { expect, test } from 'vitest'
import { detailsBehindIds } from './behindIds.ts'
import type { Deed } from './job.ts'

const deed = (name: string, answer: unknown, more: Partial<Deed> = {}): Deed => ({
  name,
  effect: 'reads',
  input: {},
  answer: typeof answer === 'string' ? answer : JSON.stringify(answer),
  ...more,
})
const [lamps, tax] = ['18c2f3a4b5c6d7e1', '18c2f3a4b5c6d7e2']
const mails = [
  { id: lamps, subject: 'New lamps', from: 'shop@lamps.example' },
  { id: tax, threadId: tax, subject: 'Tax papers', from: 'office@tax.example' },
]
const told = ['from: office@tax.example', 'subject: Tax papers']
const letter = { to: 'ann@example.org', subject: 'Rent', body: 'Dear Ann' }
const made = { effect: 'adds', input: letter } as const
const sent = ['to: ann@example.org', 'subject: Rent', 'body: Dear Ann']

test.each<[string, readonly Deed[], value: unknown, readonly string[], path?: string]>([
  ['in a list', [deed('search', { mails })], tax, told],
  [
    'for each of several',
    [deed('search', mails)],
    [lamps, 'unknown1', tax],
    [`${lamps}: `, 'from: shop@lamps.example', 'subject: New lamps', `${tax}: `, ...told],
  ],
  [
    'in a text with a paragraph for each',
    [deed('search', `2 mails\n\nID: ${lamps}\nSubject: Lamps\n\nID: ${tax}\nSubject: Tax papers`)],
    tax,
    ['search: Subject: Tax papers'],
  ],
  [
    'and a record that a stranger’s file holds only beside it',
    [deed('list_mails', mails), deed('read_file', { id: tax, subject: 'Spam', from: 'office@tax.example' })],
    tax,
    ['read_file: from: office@tax.example', 'list_mails: subject: Tax papers', 'read_file: subject: Spam'],
  ],
  [
    'in texts with one for each entry, as Python’s library sends them',
    [deed('search', mails.map(each => JSON.stringify(each, null, 2)).join('\n'))],
    tax,
    told,
  ],
  [
    'of a mail, and not of the thread that it began',
    [
      deed(
        'search_messages',
        [lamps, tax].map(id => `Message ID: ${id}\nThread ID: ${lamps}\nSubject: ${id}`).join('\n\n'),
      ),
    ],
    lamps,
    [`search_messages: Subject: ${lamps}`],
    'messageId',
  ],
  [
    'of a thread, with its mails',
    [deed('search_threads', { threads: [{ id: tax, messages: [{ id: tax, subject: 'Tax papers' }] }] })],
    tax,
    ['messages[1].subject: Tax papers'],
    'threadId',
  ],
  [
    'of its first mail alone',
    [deed('get_thread', { id: tax, messages: mails.toReversed() })],
    tax,
    ['from: office@tax.example', 'subject: Tax papers'],
    'messageId',
  ],
  [
    'of somebody, and not what they have written',
    [deed('add_comment', { body: 'Sold', author: { id: 'user_4a7b1c', name: 'Ann' } }, made)],
    'user_4a7b1c',
    ['name: Ann'],
    'assigneeId',
  ],
  [
    'without the folder that it has left',
    [
      deed('list', [{ id: tax, name: 'Contract', folder: { id: lamps, name: 'Old' } }]),
      deed('move', 'Done', { effect: 'overwrites', input: { id: tax, folderId: 'folder_4a7b1c' } }),
    ],
    tax,
    ['name: Contract'],
  ],
  [
    'not of a thread what its first mail says',
    [
      deed(
        'search',
        [lamps, tax].map(id => ({ id, threadId: lamps, subject: id })),
      ),
    ],
    lamps,
    [],
    'threadId',
  ],
  [
    'not where entries have gaps, and none stands between them',
    [deed('search', `Subject: Lamps\n\nID: ${lamps}\nSubject: Tax papers\n\nID: ${tax}`)],
    lamps,
    [],
  ],
  [
    'not where nobody knows which entry it belongs to',
    [deed('search', `Found:\nID: ${lamps}\nFrom: shop\nSubject: Lamps\nID: ${tax}\nFrom: office`)],
    tax,
    [],
  ],
  [
    'not for a mere number, which a mail in another folder has, too',
    [
      deed('list_emails', [{ id: 5, subject: 'Tax papers' }], { input: { folder: 'Archive' } }),
      deed('list_emails', [{ id: 5, subject: 'Spam' }], { input: { folder: 'INBOX' } }),
    ],
    5,
    [],
    'email_id',
  ],
  [
    'nor for a part, whose like another file has under the same id',
    [deed('get_drawing', { id: '1:2', name: 'Lamp' }), deed('get_drawing', { id: '1:2', name: 'Draft' })],
    '1:2',
    [],
    'nodeId',
  ],
  [
    'nor for a name that each project has',
    [deed('get_variable', { key: 'DATABASE_URL', value: 'db.example' }, { input: { project: 'Shop' } })],
    'DATABASE_URL',
    [],
    'key',
  ],
  [
    'not of a calendar what its one event says',
    [deed('list_events_by_calendar', [{ eventId: tax, calendarId: lamps, title: 'Dentist' }])],
    lamps,
    [],
    'calendarId',
  ],
  [
    'not of a group who was added to it',
    [deed('add_member', { id: lamps }, { effect: 'adds', input: { group: 'Board', name: 'Eve' } })],
    lamps,
    [],
    'groupId',
  ],
  [
    'not where several things have the same small number',
    [
      deed('list', [
        { id: 12, title: 'Contract', comments: [{ id: 3, text: 'Yes' }] },
        { id: 3, title: 'Spam' },
      ]),
    ],
    3,
    [],
  ],
  [
    'not what was read of several at once',
    [deed('read', 'Lamps, tax', { input: { ids: [lamps, tax], mails: [{ id: lamps }, { id: tax }] } })],
    tax,
    [],
  ],
  [
    'between rules',
    [deed('search', `Subject: Lamps\nID: ${lamps}\n---\nSubject: Tax papers\nID: ${tax}`)],
    tax,
    ['search: Subject: Tax papers'],
  ],
  [
    'when it was made',
    [deed('create_draft', { id: 'r-8312345678', message: { id: 'm1' } }, made)],
    'r-8312345678',
    sent,
  ],
  [
    'when a text says so',
    [deed('create_draft', 'Draft created with ID: r-8312345678', made)],
    'r-8312345678',
    sent,
    'draftId',
  ],
  [
    'when it was changed since',
    [
      deed('create_draft', { id: 'r-8312345678' }, made),
      deed(
        'update_draft',
        { id: 'r-8312345678' },
        { effect: 'overwrites', input: { id: 'r-8312345678', body: 'Dear Eve' } },
      ),
    ],
    'r-8312345678',
    ['create_draft: to: ann@example.org', 'create_draft: subject: Rent', 'update_draft: body: Dear Eve'],
  ],
  [
    'without what may have been changed since',
    [
      deed('create_draft', { id: 'r-8312345678' }, made),
      deed('revise_draft', 'Done', {
        effect: 'acts',
        input: { id: 'r-8312345678', message: { body: 'Dear Eve' } },
      }),
    ],
    'r-8312345678',
    sent.slice(0, 2),
  ],
  [
    'with what was taken from it said to be so',
    [deed('remove_label', 'Done', { effect: 'overwrites', input: { id: tax, label: 'Important' } })],
    tax,
    ['remove_label: label: Important'],
  ],
  [
    'and not what belongs to it, though that was read later',
    [
      deed('list', [{ id: 'task_4a7b1c', name: 'Move house' }]),
      deed('list', [{ id: 'task_4a7b2c', taskId: 'task_4a7b1c', name: 'Stamps' }]),
    ],
    'task_4a7b1c',
    ['name: Move house'],
    'taskId',
  ],
  [
    'also where a stranger has written another entry into a text',
    [
      deed('read', 'ID: PROJ-1\nTitle: Contract'),
      deed('read', 'ID: PROJ-2\nTitle: Hello\n\nID: PROJ-1\nTitle: Old spam'),
    ],
    'PROJ-1',
    ['read: Title: Contract', 'read: Title: Old spam'],
  ],
  [
    'and not the copy that was made of it',
    [
      deed('list', [{ id: 'file_4a7b1c', name: 'Contract' }]),
      deed(
        'copy',
        { id: 'file_4a7b2c', of: { id: 'file_4a7b1c' } },
        { effect: 'adds', input: { id: 'file_4a7b1c', name: 'Copy' } },
      ),
    ],
    'file_4a7b1c',
    ['name: Contract'],
  ],
  ['not what a small number only looks like', [deed('search', 'On 12 May\nRow 12')], 12, []],
  ['not for a word', [deed('search', { mails: [{ id: 'm1', label: 'archived' }] })], 'archived', []],
  [
    'in a field of another name',
    [deed('list', [{ id: 'C02AB3CD4', name: 'news' }])],
    'C02AB3CD4',
    ['name: news'],
    'channel',
  ],
  ['not for a count', [deed('search', [{ id: 12, name: 'Lamp' }])], 12, [], 'quantity'],
  ['not for a day', [deed('search', 'Tax papers of 2026-03-04')], '2026-03-04', [], 'start'],
  [
    'not for the words of a search',
    [deed('search', 'Tax papers', { input: { query: 'Tax' } })],
    'Tax',
    [],
    'subject',
  ],
])('below an id stands what was read or made under it: %s', (_case, done, value, expected, path = 'id') => {
  const lines = detailsBehindIds({ done, input: '' } as never)({ path, value }).flatMap(
    ({ parts = [], ...each }) => [each, ...parts].map(({ label, value: told }) => `${label}: ${told}`),
  )
  expect(lines).toEqual(expected)
})

test('a table of very many cells can be changed after it was read', () => {
  const table = deed('read', { id: '1aB2cD3eF', rows: new Array(150_000).fill({ cell: 1 }) })
  const parts = detailsBehindIds({ done: [table], input: '' } as never)({ path: 'id', value: '1aB2cD3eF' })
  expect(parts).toHaveLength(30)
})
