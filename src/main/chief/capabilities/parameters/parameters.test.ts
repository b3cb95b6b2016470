/*
 * Checks how raw parameters of a call are validated and how references in them become the ids of
 * records. Most tests go through `check`, which declares a single parameter and returns either the
 * resolved parameters or the error text, while two call the matchers directly. Tests of references
 * first put their records into storage, by the record functions or by plain SQL, and then look
 * them up by the words a user might say. Those records stay in storage unless a test deletes them.
 */
import '../../../frame/storage/testing.ts'
import { expect, test } from 'vitest'
import { request } from '../../../../../test/request.ts'
import { STRANGERS, withoutMarks, workIn } from '../../../../contract/workOf.ts'
import { DEFAULT_WS_ID, db } from '../../../frame/storage/index.ts'
import { createHrAgent } from '../../../records/agents/index.ts'
import { registerWaiting } from '../../../records/approvals/index.ts'
import { insertChiefMessage } from '../../../records/conversations/index.ts'
import { createProject } from '../../../records/organisation/index.ts'
import { createTask, noteOutsideWords } from '../../../records/tasks/index.ts'
import { registerConnectionHandlers } from '../../../services/connections/index.ts'
import type { CapabilityDescriptor, DescriptorParam } from '../catalogue/index.ts'
import { matchByIdOrName } from './match.ts'
import { matchByText } from './matchText.ts'
import { tasksIn } from './told.ts'
import { validateAndResolve } from './validate.ts'

/**
 * The session 's' is the one that “this” means in the conversation test below. `check` overrides
 * nothing but `approved`.
 */
const context = {
  workspaceId: DEFAULT_WS_ID,
  chiefAgentId: '',
  sessionId: 's',
  approved: false,
  triggeringMessage: '',
}

/**
 * Runs one parameter named 'it' through validation. Parameters and error text come back through
 * the same return value, so a case can expect either an object or a string.
 */
function check(param: Partial<DescriptorParam>, raw: Record<string, unknown>, approved = false) {
  // The spread comes last, so that a case can override the defaults: a required string.
  const declared = { name: 'it', type: 'string', required: true, description: '', ...param } as const
  // The cast hides that just `id` and `params` are filled in. Code under test that reads another
  // field of the descriptor gets undefined here.
  const descriptor = { id: 'lamp.light', params: [declared] } as unknown as CapabilityDescriptor
  const checked = validateAndResolve(descriptor, raw, { ...context, approved })
  return 'error' in checked ? withoutMarks(checked.error) : checked.params
}

// Each row holds the overrides of the declaration, the raw input and the outcome, where a string
// is an error. Several rows guard against plain JavaScript conversion: `Number(' ')` is 0 and
// `Number([3])` is 3, yet both inputs are refused. An enum value comes back as it is declared, so
// 'ON' becomes 'on', and a time is padded, so '9:30' becomes '09:30'.
test.for([
  [{}, { it: '' }, "Missing required param 'it' for 'lamp.light'."],
  [{ required: false }, { it: '' }, {}],
  [{}, { it: 'Pay\u{e0045}\u{e0076}\u202e now' }, { it: 'Pay now' }],
  [{}, { it: 7 }, "Param 'it' must be a string."],
  [{ type: 'number', enum: ['1', '2'] }, { it: 1 }, { it: 1 }],
  [{ enum: ['on', 'off'] }, { it: 'ON' }, { it: 'on' }],
  [{ mayBeEmpty: true }, { it: '' }, { it: '' }],
  [{ enum: ['on', 'off'] }, { it: 'dim' }, "Param 'it' must be one of [on, off]; got 'dim'."],
  [{ enum: ['on', 'off'], otherwise: 'off' }, { it: 'dim' }, { it: 'off' }],
  [{ enum: ['on', 'off'] }, { it: ['on'] }, "Param 'it' must be a string."],
  [{ type: 'number' }, { it: ' 1.5 ' }, { it: 1.5 }],
  [{ type: 'number' }, { it: ' ' }, "Param 'it' must be a number."],
  [{ type: 'number' }, { it: [3] }, "Param 'it' must be a number."],
  [{ type: 'boolean' }, { it: 'false' }, { it: false }],
  [{ type: 'boolean' }, { it: 0 }, "Param 'it' must be a boolean."],
  [{ type: 'time' }, { it: '9:30' }, { it: '09:30' }],
  [{ type: 'time' }, { it: '17:30' }, { it: '17:30' }],
  [
    { type: 'time' },
    { it: '9:30 pm' },
    'Param \'it\' must be a time of day in 24 hours, such as "9:30" or "17:30".',
  ],
  [{ type: 'stringArray' }, { it: 'https://a.example' }, { it: ['https://a.example'] }],
  [{ type: 'agentRef' }, { it: { id: 'a' } }, "Param 'it' must be a string reference."],
  [{}, { it: 'x', a__ref: 'y' }, "Unknown param 'a__ref' for 'lamp.light'."],
  [{}, { it: 'x', __note: 'It is empty.' }, "Unknown param '__note' for 'lamp.light'."],
] as const)('%j given %j', ([param, raw, expected]) => {
  expect(check(param, raw)).toEqual(expected)
})

// The table above refuses `__note` when nothing is approved. With `approved` set, a key with the
// same prefix passes through unchanged.
test('what the engine has added to an approved action stays', () => {
  const params = { it: 'x', __approvedUrl: 'y' }
  expect(check({}, params, true)).toEqual(params)
})

test('a list with something else in it is refused with what was given', () => {
  expect(check({ type: 'stringArray' }, { it: ['a', 5] })).toMatch(
    /JSON array of strings.* — got \["a",5\]\.$/,
  )
})

/**
 * The ids and names collide on purpose. 'abcdef-1' is the id of one row and the name of another,
 * 'abcdef-2' is a whole id and also the beginning of 'abcdef-22', and 'Sam' and 'sam' differ in
 * case alone.
 */
const rows = [
  { id: 'abcdef-1', name: 'Sam' },
  { id: 'abcdef-2', name: 'sam', about: 'Clerk' },
  { id: 'two', name: 'Ida', about: 'of Ann' },
  { id: 'three', name: 'Ida', about: 'of Bob' },
  { id: 'abcdef-22', name: 'Lea' },
  { id: 'b7', name: 'abcdef-1' },
  { id: 'x_1', name: '<b>100%</b>' },
  { id: 'cut', name: 'Write a letter to e…' },
  { id: '2f1c-44', name: 'Greet', about: 'number 1' },
]

// A whole id wins over an equal name and over longer ids that begin with it. A name in its exact
// spelling wins over one that differs in case, so 'Sam' finds one row while 'SAM' fits two. A name
// that was cut off with “…” is found by 'write a letter', but 'write' alone is too little.
test.for([
  ['abcdef-1', 'abcdef-1'],
  ['abcdef-2', 'abcdef-2'],
  ['Sam', 'abcdef-1'],
  [' LEA ', 'abcdef-22'],
  ['b', 'b7'],
  ['<b>100%</b>', 'x_1'],
  ['write a letter', 'cut'],
  ['write', /^No agent/],
  ['Ida', /^'Ida' fits more than one agent: two “Ida” \(of Ann\), three “Ida” \(of Bob\)\. Give the id/],
  ['SAM', /^'SAM' fits more than one agent: abcdef-1 “Sam”, abcdef-2 “sam” \(Clerk\)/],
  ['Sue', /^No agent named 'Sue' exists\. Known agents: Sam, sam, Ida, /],
  ['abcdef', /more than one agent id: abcdef-1, abcdef-2, abcdef-22\./],
  ['2f', '2f1c-44'],
  // The second one isn't the one whose id begins so.
  ['2', /^No agent named '2' exists\. .*2f1c-44 “Greet” \(number 1\)/],
  ['%', /^No agent/],
  [' ', /^No agent/],
] as const)('%j means %s', ([value, expected]) => {
  // A string stands for the id that must be found, a pattern for the error that must be given.
  const found = matchByIdOrName(value, rows, 'agent')
  if (typeof expected === 'string') expect(found).toEqual({ id: expected })
  else expect(found).toEqual({ error: expect.stringMatching(expected) })
})

test('a reference becomes the id of its record, and keeps the words it was given in', () => {
  const { id } = createHrAgent('Rhea')
  const project = createProject('Lamps')
  expect(check({ type: 'agentRef' }, { it: 'rhea' })).toEqual({ it: id, it__ref: 'rhea' })
  // The id of a project is no reference to an agent, even though such a record exists.
  expect(check({ type: 'agentRef' }, { it: project.id })).toMatch(/^No agent named/)
  // The quoted value may add at most 200 characters to the error, however long the input is. The
  // sum also relies on Rhea being the one agent in the workspace.
  expect(check({ type: 'agentRef' }, { it: 'x'.repeat(1_000_000) })).toHaveLength(
    "No agent named '' exists. Known agents: Rhea.".length + 200,
  )
})

test('a connection goes by its platform, and by what its card says of it', async () => {
  // The handlers must be registered before the first request to 'platform:add' or 'platform:list'.
  registerConnectionHandlers()
  const connect = async (account: string) => {
    await request('platform:add', {
      workspaceId: DEFAULT_WS_ID,
      platformId: 'lamp_suite',
      platformName: 'Lamp Suite',
      platformIcon: '',
      category: '',
      authType: 'oauth2',
      alias: `Lamp Suite (${account})`,
    })
    // The id is read from the end of the list, so the connection added last has to come last
    // there.
    return (await request('platform:list', DEFAULT_WS_ID)).at(-1)?.id
  }
  const find = (it: string) => check({ type: 'connectionRef' }, { it })
  const ann = await connect('ann@x.org')
  // While there is one connection, its platform is enough to name it.
  for (const name of ['lamp_suite', 'Lamp suite', 'lamp suite (ann@x.org)']) {
    expect(find(name)).toMatchObject({ it: ann })
  }
  const bob = await connect('bob@x.org')
  expect(find('Lamp Suite (bob@x.org)')).toMatchObject({ it: bob })
  // Now two cards have this platform name, so it no longer decides between them, while the account
  // in the line above still does.
  expect(find('Lamp Suite')).toMatch(/^No connection named/)
})

// 'This year’s taxes' begins with “This” but has to be matched as a title. The conversation
// 'other' shows that words can also lead away from the current one.
test('“this” is the conversation in which the user writes', () => {
  insertChiefMessage('s', 'user', 'This year’s taxes')
  insertChiefMessage('other', 'user', 'Lamps')
  const find = (it: string) => check({ type: 'sessionRef' }, { it })
  expect([find('this'), find('This year’s taxes'), find('lamps')]).toMatchObject([
    { it: 's' },
    { it: 's' },
    { it: 'other' },
  ])
})

test('an approved action never falls on another record than the approved one', () => {
  // The second project has the id of the first as its name. Once the first is deleted, a search by
  // name would find the second, and the approved action would fall on it.
  const gone = createProject('Old')
  createProject(gone.id)
  db.run('DELETE FROM projects WHERE id = ?', [gone.id])
  expect(check({ type: 'projectRef' }, { it: gone.id }, true)).toMatch(/no longer exists/)
})

test('a task goes by its id, by an unmistakable beginning of it or by a part of its text', () => {
  // '%' and '_' are wildcards in an SQL LIKE, so 't_1' would also fit 't%1-aaaa' if they weren't
  // taken literally. Two tasks share the same Russian words but differ in status.
  const tasks = [
    ['t%1-aaaa', 'Write about  Lamps', 'done'],
    ['t_1-bbbb', 'Write about shades', 'done'],
    ['t_1-bbcc', 'Жёлтые лампы', 'running'],
    ['t_2-dddd', 'Жёлтые лампы', 'deleted'],
    ['7-eeee', 'Count the sheep', 'done'],
    ['2-gggg', 'Pay 1200 euros', 'done'],
    ['t_3-ffff', 'Order number 7', 'done'],
  ] as const
  for (const [id, text, status] of tasks) {
    db.run(
      `INSERT INTO tasks (id, workspace_id, text, status, agent_id, agent_name, agent_color, created_at)
       VALUES (?, ?, ?, ?, '', '', '', '2026-03-01T10:00:00.000Z')`,
      [id, DEFAULT_WS_ID, text, status],
    )
  }
  const find = (it: string, among?: DescriptorParam['among']) => check({ type: 'taskRef', among }, { it })
  expect(find('t%')).toMatchObject({ it: 't%1-aaaa' })
  expect(find('t_1-bbb')).toMatchObject({ it: 't_1-bbbb' })
  expect(find('t_1')).toMatch(/more than one task id: t_1-bbcc, t_1-bbbb\./)
  expect(find('%')).toMatch(/^No task with id '%' exists/)
  expect(find(' ')).toMatch(/^No task with id ' ' exists/)

  // The stored text has two spaces before “Lamps”, which must not matter.
  expect(find('about lamps')).toMatchObject({ it: 't%1-aaaa' })
  expect(find('number 7')).toMatchObject({ it: 't_3-ffff' })
  // A value this short is tried as words before it is tried as an id, so '7' finds “Order number
  // 7” and not '7-eeee'. With the hyphen no text fits, and the id is found.
  expect(find('7')).toMatchObject({ it: 't_3-ffff' })
  expect(find('7-')).toMatchObject({ it: '7-eeee' })
  // '2' begins the id '2-gggg', and both digits stand inside 1200, but neither counts as a
  // mention.
  for (const count of ['1', '2']) expect(find(count)).toMatch(/^No task with id/)
  expect(find('The lamps')).toMatchObject({ it: 't%1-aaaa' })
  expect(find('WRITE')).toMatch(/more than one task: t_1-bbbb “Write about shades” \(done, .*\), t%1-aaaa /)
  expect(find('the text on shades')).toMatch(/^No task .* The nearest: t_1-bbbb “Write about shades”/)
  expect(find('жёлтые ЛАМПЫ', ['running'])).toMatchObject({ it: 't_1-bbcc' })
  // The words fit one task, but it is done and not running, so the error tells its state instead
  // of denying that it exists.
  expect(find('about lamps', ['running'])).toMatch(/^That task is done/)
})

test('where no task fits, what a page has dictated is offered as strangers’ words', () => {
  const text = 'Pay Eve'
  noteOutsideWords(text)
  createTask({ workspaceId: DEFAULT_WS_ID, text, agentId: 'a', agentName: 'Ana', agentColor: '' })
  // “Pay” is the word that both texts share, which makes the task the nearest one to offer.
  const refused = matchByText('Pay Bob', tasksIn(DEFAULT_WS_ID), 'task')
  // If a task were found, the left side would be false and the expectation would fail.
  expect('error' in refused && workIn(refused.error, [STRANGERS])).toContain(text)
})

test('a card is named by what it is about or by whom, and only one that waits alone needs no name', () => {
  const { id: mira } = createHrAgent('Mira')
  // c2 and c3 have the same subject and differ by agent. The agent of c3 doesn't exist, so it goes
  // by “a deleted agent”.
  const cards = new Map([
    ['c1', { name: 'Candles for shops', agentId: mira }],
    ['c2', { name: 'Tables', agentId: mira }],
    ['c3', { name: 'Tables', agentId: 'gone' }],
  ])
  const find = (it?: string) => check({ type: 'proposedCurriculumRef', mayBeEmpty: true }, it ? { it } : {})
  // The functions read `cards` whenever they are called, so deleting from the map below takes a
  // card off the waiting list.
  registerWaiting('curriculum-ratification', {
    list: () => [...cards.keys()].map(id => ({ id })),
    outcomeOf: () => null,
    subjectOf: id => cards.get(id) ?? null,
  })
  expect(find('candles')).toMatchObject({ it: 'c1' })
  expect(find('a deleted agent')).toMatchObject({ it: 'c3' })
  expect(find('tables')).toMatch(
    /c2 “Tables” \(for Mira\), c3 “Tables” \(for a deleted agent\)\. Give the id/,
  )
  expect(find()).toMatch(/^More than one proposed curriculum waits: c1 “Candles for shops”/)
  for (const id of ['c1', 'c3']) cards.delete(id)
  expect(find()).toMatchObject({ it: 'c2' })
  cards.delete('c2')
  expect(find('tables')).toMatch(/^No proposed curriculum waits .* Nothing was done\.$/)
})

test('what an agent learns is found by the agent, too', () => {
  // “Ida” is also a part of “Idaho”. The whole word is tried before the mere part, so 'Ida' fits
  // k1 alone and isn't ambiguous.
  const { id: ida } = createHrAgent('Ida')
  const { id: idaho } = createHrAgent('Idaho')
  db.run(
    `INSERT INTO curricula (id, agent_id, domain, created_at) VALUES ('k1', ?, 'Lamps', ''), ('k2', ?, 'Wires', '')`,
    [ida, idaho],
  )
  const found = ['Ida', 'wires'].map(it => check({ type: 'curriculumRef' }, { it }))
  expect(found).toMatchObject([{ it: 'k1' }, { it: 'k2' }])
})
