/*
 * Checks end to end which outside events start a workflow's runs, and which must not. A test
 * connects an account through request(), sets a trigger with watch(), changes the mails, sheets,
 * events, files or list entries that the local services hold, has the poller look, and compares
 * the texts stored with the runs. What exists when a trigger is set, or at the first look, is the
 * baseline and should start nothing, so changes have to come after it. The database, the services
 * and the MCP server are shared by all tests here, and several tests replace the clock or load the
 * poller again to act out a restart.
 */
import { google, microsoft } from '../../../../../test/outside.ts'
import '../../../frame/storage/testing.ts'

import { beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../../test/request.ts'
import { CLIENT } from '../../../../../test/services/accounts.ts'
import { asPython, startMcp } from '../../../../../test/services/mcp.ts'
import type { ConnectorTriggerConfig } from '../../../../contract/index.ts'
import { registerEventHandlers } from '../../../frame/events/index.ts'
import { db, setAppPref } from '../../../frame/storage/index.ts'
import { createAgent } from '../../../records/agents/index.ts'
import {
  disconnectAll,
  getPlatformCredential,
  registerConnectionHandlers,
  withServiceToken,
} from '../../../services/connections/index.ts'
import { registerWorkflowHandlers } from '../channels.ts'
import { whyStopped } from '../stopped.ts'
import { listWorkflowRuns } from '../store/runs.ts'
import { forgetSeenEvents, noteOutcomeOfLook, whyBlind } from '../store/triggers.ts'
import { pollOnce, verifyConnectorCredentials } from './poller.ts'

/**
 * The listing tools below read this one array at each call. Tests therefore change it in place,
 * and a change counts from the next look on.
 */
const issues: object[] = []
/**
 * Read at each call of list_issues, so a test can make the server busy and free again without
 * starting another.
 */
let isBusy = false
const mcp = await startMcp([
  {
    name: 'list_issues',
    readOnly: true,
    // The failure stands inside an answer that is otherwise a success, so only its content tells
    // that this is no empty list.
    run: () => ({ structuredContent: isBusy ? { ok: false, error: 'ratelimited' } : { items: issues } }),
  },
  {
    name: 'list_tickets',
    readOnly: true,
    // The count stands beside the list. It stays the same when one entry goes and another comes,
    // so it can't tell whether something is new.
    run: () => ({ structuredContent: { total: issues.length, tickets: issues } }),
  },
  { name: 'close_issue', readOnly: false },
  { name: 'list_in_python', readOnly: true, run: () => asPython(issues) },
  { name: 'text_in_python', readOnly: true, run: () => asPython(JSON.stringify({ tickets: issues })) },
  {
    name: 'list_rows',
    readOnly: true,
    // Two lists stand here side by side, one level down. The entry in `columns` must not be taken
    // for an event; the ones in `rows` are what counts.
    run: () => asPython({ success: true, data: { columns: [{}], rows: issues } }),
  },
])
// The shared server lets everybody in without a sign-in. Tests about refusals start servers of
// their own, so this setting stays as it is for the others.
mcp.now.admits = 'anybody'
// request() goes through the channels that these three calls register, so they have to come before
// the first test.
registerConnectionHandlers()
registerEventHandlers()
registerWorkflowHandlers()

/**
 * No range is given, so a test may rename the tab between two looks. `as const` keeps the trigger
 * type a literal, which the config's type asks for.
 */
const SHEET = { triggerType: 'sheets_row_added', spreadsheetId: 's1' } as const

/**
 * Adds an account the way the interface does and gives back its id. An address makes it an MCP
 * account; without one it is added as `oauth2`, also for `custom_mcp`, where tests then name a
 * server by `platform:mcpAddEndpoint`.
 */
async function connect(platformId: string, secrets: Record<string, string>, mcpServerUrl?: string) {
  const answer = await request(
    'platform:add',
    {
      workspaceId: 'ws-default',
      platformId,
      platformName: platformId,
      platformIcon: '',
      category: 'productivity',
      authType: mcpServerUrl ? 'mcp' : 'oauth2',
      alias: platformId,
      mcpServerUrl,
    },
    '',
    secrets,
  )
  // Ends the test where the account couldn't be added, instead of at some later look that finds
  // nothing. It also narrows the answer's type for the next line.
  if (!answer.success) throw new Error(answer.error)
  return answer.credential.id
}

/**
 * The expiry is counted from the clock at the time of the call, faked or not. Thirty days leave
 * room for tests that move on by some days. The address matters too: mail from it counts as the
 * user's own.
 */
const signedIn = (accessToken: string) => ({
  accessToken,
  expiresAt: new Date(Date.now() + 30 * 86_400_000).toISOString(),
  clientId: CLIENT.id,
  userEmail: 'ann@example.org',
})
/**
 * Each call issues a token and adds another account, so two calls in one test give two separate
 * credentials.
 */
const toGoogle = () =>
  connect('google_workspace', signedIn(google.issue(['https://mail.google.com/', 'drive', 'calendar'])))

/** A workflow without steps: its runs end at once. */
async function watch(accountId: string, config: ConnectorTriggerConfig, name = 'Watch') {
  // The expectation inside makes a trigger that can't be set fail here. A test that wants to see
  // the error of such a call has to make the request itself.
  const workflow = await request('workflow:create', { name })
  const id = workflow?.id ?? ''
  expect(await request('workflow:setExternalTrigger', id, accountId, config)).toMatchObject({ ok: true })
  return id
}

/**
 * The look that a user asks for. It differs from pollOnce() for sheets: a row that is only half
 * typed starts its run at once here, while pollOnce() first leaves it a look's time to be
 * finished.
 */
const poll = () => request('workflow:pollNow')
/**
 * The texts with which the runs were started, the oldest first. Tests rely on that order when they
 * compare whole lists or slice off what they have checked already.
 */
const contexts = (id: string) =>
  listWorkflowRuns(id, 1000)
    .map(({ triggerContext }) => triggerContext)
    .reverse()

// Only these are emptied between tests. Spreadsheets, calendar events, files and Microsoft's lists
// stay, so a test that uses them sets or clears them itself. The arrays are cut to length 0
// because the services hold on to the same objects.
beforeEach(() => {
  db.exec('DELETE FROM workflows; DELETE FROM platform_credentials')
  google.mails.length = 0
  issues.length = 0
})

test('each row that a sheet gains starts one run, wherever it is put in', async () => {
  google.spreadsheets.set('s1', {
    Tabelle1: [
      ['Name', 'Price'],
      ['Lamp', '5'],
    ],
  })
  const id = await watch(await toGoogle(), SHEET)
  // This look finds the lamp that was there before, which must start nothing.
  await poll()
  expect(contexts(id)).toEqual([])
  // Two things change at once: the tab has another name, and the rug is put in above the lamp.
  // Compared by place alone, the lamp in row 3 would look new; compared by content, only row 2 is.
  google.spreadsheets.set('s1', {
    Blatt: [
      ['Name', 'Price'],
      ['Rug', '7'],
      ['Lamp', '5'],
    ],
  })
  expect(await poll()).toEqual({ ok: true })
  // A further look with nothing changed shows that the same row doesn't start a second run.
  await poll()
  expect(contexts(id)).toEqual([
    'New Sheets row detected in spreadsheet s1 (range: \'Blatt\'):\nRow 2: Rug | 7\nFull row data: ["Rug","7"]',
  ])
  // The sheet shrinks to its heading, so the next rows stand at places that were filled before.
  // They must still count as new.
  google.spreadsheets.set('s1', { Blatt: [['Name', 'Price']] })
  await poll()
  google.spreadsheets.set('s1', {
    Blatt: [
      ['Name', 'Price'],
      ['Sofa', '9'],
      ['Desk', '9'],
    ],
  })
  await poll()
  // One run for the rug, and one each for the sofa and the desk, which share a price.
  expect(contexts(id)).toHaveLength(3)
})

test('an entry in a list with boxes to tick starts a run, though its empty rows have boxes, too', async () => {
  // The sheet holds this very array, so the changes below reach it without being set again.
  // `[false]` and `[false, '']` are both rows with nothing but an unticked box.
  const tasks = [['Done', 'What'], [true, 'Pay rent'], [false], [false, '']]
  google.spreadsheets.set('s1', { Tasks: tasks })
  const id = await watch(await toGoogle(), SHEET)
  // Index 2 is row 3 of the sheet, as rows count from 1. The free row is filled where it stands;
  // the sheet gets no longer.
  tasks[2]?.push('Buy milk')
  await poll()
  await poll()
  expect(contexts(id)).toEqual([expect.stringContaining('Row 3: FALSE | Buy milk')])

  // Other programs write below all boxes.
  tasks.push([false], [false, 'Call Bob'])
  // Of the two rows added, the one with only a box starts nothing and “Call Bob” does: 1 + 1 = 2
  // runs.
  await pollOnce()
  expect(contexts(id)).toHaveLength(2)
  // What moves up to where a row was empty isn't new.
  tasks.splice(1, 1)
  // One look wouldn't prove enough, since a row that seems unfinished is held back and may start
  // its run at a later one.
  for (let look = 0; look < 3; look++) await pollOnce()
  // With the next line, this moves “Call Bob” from row 5 to row 3 and ticks its box between the
  // same two looks. It has to be recognised although both its place and a cell differ.
  tasks.splice(1, 2)
  tasks[2] = [true, 'Call Bob']
  await pollOnce()
  expect(contexts(id)).toHaveLength(2)
})

test('a list that is sorted by its boxes starts nothing, though ticked entries then stand below the free rows', async () => {
  // The free rows are five references to one array. That does no harm, as nothing here changes a
  // row in place.
  const [rent, lamp, free] = [[true, 'Pay rent', 'May'], [false, 'Lamp', '3 days'], Array(5).fill([false])]
  const sorted = (...rows: unknown[][]) =>
    google.spreadsheets.set('s1', { Tasks: [['Done', 'What', 'Since'], ...rows] })
  sorted(rent, lamp, ...free)
  const id = await watch(await toGoogle(), SHEET)
  await poll()
  // The free rows now fill rows 2 to 6, with the entries in 7 and 8. The lamp has changed in two
  // of its three cells as well, so only its name still ties it to the earlier row.
  sorted(...free, rent, [true, 'Lamp', '4 days'])
  for (let look = 0; look < 3; look++) await pollOnce()
  expect(contexts(id)).toEqual([])
  // The lamp gets back its old cells while a second row with the same name fills a free one.
  sorted(rent, lamp, [false, 'Lamp', 'new'], ...free.slice(1))
  await pollOnce()
  sorted(rent, lamp, [false, 'Lamp', 'new'], [false, 'Rug', 'new'], ...free.slice(2))
  await pollOnce()
  // Of the two rows put in, only the rug starts a run. The other shares its name with an entry
  // whose remaining cells changed between the same looks, and is taken for known.
  expect(contexts(id)).toEqual([expect.stringContaining('Rug')])
})

test('a row that is put in above free ones while an older version is replaced starts its run', async () => {
  // Every version of the list ends with five free rows, so a new entry pushes them down and the
  // sheet grows by one.
  const list = (...rows: unknown[][]) =>
    google.spreadsheets.set('s1', { Tasks: [['Done', 'What'], ...rows, ...Array(5).fill([false])] })
  list([false, 'Lamp'])
  const id = await watch(await toGoogle(), SHEET)
  await poll()
  // It has kept the free rows as well.
  const kept = [['Done', 'What'], ['FALSE', 'Lamp'], ...Array(5).fill(['FALSE'])]
  // Replaces the stored rows by a form that still has the free ones. Boxes are kept as the text
  // FALSE there. The rug then stands in row 3, where the stored rows have a free one, and must
  // still count as new.
  db.run('UPDATE sheets_trigger_snapshots SET last_rows_json = ?', [JSON.stringify(kept)])
  list([false, 'Lamp'], [false, 'Rug'])
  await pollOnce()
  expect(contexts(id)).toEqual([expect.stringContaining('Rug')])
})

test('a mail starts one run of each workflow that wants it', async () => {
  const account = await toGoogle()
  // An empty config wants all mail. The other filter is in capitals while the subject has
  // “invoice”, so letter case mustn't matter.
  const [all, invoices] = [
    await watch(account, {}),
    await watch(account, { productId: 'gmail', subjectFilter: 'INVOICE' }),
  ]
  const mail = (id: string, Subject: string) => ({
    id,
    payload: {
      headers: Object.entries({ Subject, From: 'eve@x.org' }).map(([name, value]) => ({ name, value })),
    },
    snippet: 'Hello',
  })
  google.mails.push(mail('a1', 'Your invoice'), mail('a2', 'Lunch'))
  // Two looks at the same time may both find the same mails. Each mail must still start just one
  // run per workflow: two for the first, one for the second.
  await Promise.all([poll(), poll()])
  expect([all, invoices].map(id => contexts(id).length)).toEqual([2, 1])
  // The `s` flag lets the dot match line breaks, so the lines between sender and message ID are
  // left open.
  expect(contexts(invoices)[0]).toMatch(
    /^New email received:\nFrom: eve@x.org\n.*\nMessage ID: a1\n\nHello$/s,
  )

  // If the mail can't be read now, it is read the next time.
  google.mails.push(mail('a3', 'Late'))
  // The refusal is used up by the next look. The one after it succeeds without anything being
  // reset.
  google.refuse(500, 'Backend Error')
  // A look that a service refuses still counts as carried out; what went wrong is listed beside
  // that. Two workflows watch this account, but the problem is told once.
  expect(await poll()).toEqual({ ok: true, problems: ['Gmail list failed: Backend Error. Try again later.'] })
  await poll()
  expect(contexts(all)).toHaveLength(3)
})

/**
 * The time is given as Gmail does, as text in milliseconds. Unless a test names a subject, the id
 * serves as one, so a run's text shows which mail has started it.
 */
const arrived = (id: string, at: number, subject = id) => ({
  id,
  internalDate: String(at),
  payload: { headers: [{ name: 'Subject', value: subject }] },
  snippet: '',
})

test.each([
  ['all the time', 60, true],
  ['only before and after a weekend', 2, false],
])(
  'of a server that gives no answer for two days, %s, its workflow tells: %j looks',
  async (_, looks, isTold) => {
    // Only the date is faked. Real timers go on, as requests to the local servers would otherwise
    // have nothing to time them.
    vi.useFakeTimers({ toFake: ['Date'] })
    const account = await connect('custom_mcp', {}, 'http://127.0.0.1:49151/mcp')
    const id = await watch(account, { capabilitySource: 'mcp', capabilityName: 'list_issues' })
    // The two and a half days are shared out among the looks: 60 looks are an hour apart, 2 looks
    // are 30 hours apart. The time without an answer is thus equal, and only the number of looks
    // within it differs.
    const days = 2.5 * 86_400_000
    for (let look = 0; look < looks; look++) {
      await poll()
      vi.setSystemTime(Date.now() + days / looks)
    }
    await poll()
    // Asked before the real clock is back, since the answer depends on how long the outage has
    // lasted.
    const reason = (await request('workflow:listStopped'))[id]
    vi.useRealTimers()
    expect(reason ?? '').toMatch(isTold ? /^It can’t see any more what is new: .+ can't be reached/ : /^$/)
  },
)

test.each([
  ['a key that it took', { key: 'Key-1234' }, { key: 'Key-5678' }],
  ['whoever hasn’t signed in', 'anybody', 'signed in'],
] as const)('a named server that refuses %s says nothing of the account', async (_, before, after) => {
  const named = await startMcp([{ name: 'list_deals', readOnly: true, run: () => asPython([]) }])
  named.now.admits = before
  // Without a key the account is added with no secrets at all, and the server is opened to
  // everybody first. It can thus be verified in both cases before it begins to refuse.
  const key = before === 'anybody' ? undefined : before.key
  const id = await connect('custom_mcp', key ? { authType: 'api_key', apiKey: key } : {})
  // The server is added under a name, so it is one of the account's further servers and not its
  // own. Its refusal tells nothing of the account's own sign-in.
  await request('platform:mcpAddEndpoint', id, 'crm', named.address)
  await request('platform:mcpVerify', id, 'crm')
  await watch(id, { capabilitySource: 'mcp', capabilityName: 'list_deals' })
  named.now.admits = after
  // Closes what is still connected from the verification, so that the next look has to connect
  // anew and meets the refusal.
  await disconnectAll()
  const { host } = new URL(named.address)
  for (let look = 0; look < 2; look++) {
    expect(await poll()).toMatchObject({ problems: [expect.stringContaining(host)] })
    // Looked at after each of two refusals. Null or undefined pass as well; only an account marked
    // as invalid fails.
    expect(getPlatformCredential(id)?.isValid).not.toBe(false)
  }
})

test('while a server wants a sign-in, no other of the account is watched in its place', async () => {
  const run = () => asPython([{ id: 1 }])
  // Both servers offer a tool of the same name. A search by tool name alone could thus settle on
  // the wrong one while the account's own server refuses.
  const [own, named] = [
    await startMcp([{ name: 'list', readOnly: true, run }]),
    await startMcp([{ name: 'list', readOnly: true, run }]),
  ]
  for (const { now } of [own, named]) now.admits = 'anybody'
  const id = await connect('custom_mcp', {}, own.address)
  await request('platform:mcpVerify', id)
  await request('platform:mcpAddEndpoint', id, 'crm', named.address)
  await request('platform:mcpVerify', id, 'crm')
  await watch(id, { capabilitySource: 'mcp', capabilityName: 'list' })
  own.now.admits = 'signed in'
  // The same one at a new address, which nobody has verified yet.
  const mcpServerUrl = own.address.replace('127.0.0.1', 'localhost')
  // The other host name leads to the same server but is another text, so what was verified for the
  // first address doesn't cover it.
  await request('platform:setCredentials', id, { authType: 'mcp', mcpServerUrl })
  await disconnectAll()
  for (let look = 0; look < 3; look++) await poll()
  // The named server keeps a list of the tools it has run. It must stay empty even though that
  // server would have answered.
  expect(named.ran).toEqual([])
  // Here it is the account's own server that refuses, so the account does lose its sign-in, unlike
  // in the test before.
  expect(getPlatformCredential(id)?.isValid).toBe(false)
})

test('an hour without network before a weekend and a moment after it say nothing of a server', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const WHY = 'It gives no answer.'
  // Calls the bookkeeping directly, so no workflow, account or server is needed; `w` is just a
  // key. The last argument is `false` here and left out in the next test, where far fewer looks
  // are enough.
  const look = () => noteOutcomeOfLook(['w'], WHY, false)
  // Thirty-one looks, two minutes apart: from the first to the last it is 60 minutes, and the
  // clock ends at 62.
  const hour = () => {
    for (let looks = 0; looks < 31; looks++) {
      look()
      vi.setSystemTime(Date.now() + 120_000)
    }
  }
  const weekend = () => vi.setSystemTime(Date.now() + 60 * 3_600_000)
  look()
  weekend()
  hour()
  // A single look, 60 hours of nothing and one hour of failures aren't enough, although more than
  // two days lie between the first failure and the last.
  const afterOne = whyBlind('w')
  weekend()
  look()
  const onMonday = whyBlind('w')
  hour()
  // A second full hour of failures, after another weekend, makes it enough.
  const later = whyBlind('w')
  // What has lasted for days isn’t over when the application is opened for a moment, twice.
  for (let moment = 0; moment < 2; moment++) {
    weekend()
    look()
  }
  hour()
  const afterMoments = whyBlind('w')
  // The results are gathered first and compared after this, so a failed expectation leaves no
  // faked clock to the tests that follow.
  vi.useRealTimers()
  expect([afterOne, onMonday, later, afterMoments]).toEqual([undefined, undefined, WHY, WHY])
})

test('what a service refuses is told, though the application is only open for moments', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  // Without the last argument, two looks twelve hours apart are enough to tell the reason. With
  // `false`, as above, looks that lie even further apart don't do.
  noteOutcomeOfLook(['w'], 'It refuses.')
  vi.setSystemTime(Date.now() + 12 * 3_600_000)
  noteOutcomeOfLook(['w'], 'It refuses.')
  vi.useRealTimers()
  expect(whyBlind('w')).toBe('It refuses.')
})

test('a server that never answers is asked once, and holds up no other account', async () => {
  // Does nothing until a call hangs; the tool then puts in its place the function that lets that
  // call end.
  let answer = () => {}
  let hangs = false
  const slow = await startMcp([
    {
      name: 'list',
      readOnly: true,
      run: async () => {
        if (hangs) await new Promise<void>(resolve => (answer = resolve))
        return { structuredContent: { items: [] } }
      },
    },
  ])
  slow.now.admits = 'anybody'
  const server = await connect('custom_mcp', {}, slow.address)
  await request('platform:mcpVerify', server)
  await watch(server, { capabilitySource: 'mcp', capabilityName: 'list' })
  google.spreadsheets.set('s1', { Blatt: [] })
  const id = await watch(await toGoogle(), SHEET)
  // While the server still answers, this takes the baseline of both workflows. Only then is it
  // made to hang.
  await pollOnce()
  hangs = true
  slow.ran.length = 0
  // Not awaited, since this look can't end before answer() is called.
  const first = pollOnce()
  // Waits until the call has reached the server. Otherwise the second look could begin before the
  // first is stuck, and the test would prove nothing.
  await expect.poll(() => slow.ran).toHaveLength(1)
  google.spreadsheets.set('s1', { Blatt: [['New']] })
  // This look ends although the first still hangs. It starts the run for the sheet and doesn't ask
  // the slow server again, so that server's count stays at one.
  await pollOnce()
  expect(contexts(id)).toHaveLength(1)
  expect(slow.ran).toHaveLength(1)
  // Lets the held call end and waits for the first look, so nothing of it runs on into the next
  // test.
  answer()
  await first
})

test('a clock that is three minutes ahead loses no mail, and older mail starts nothing', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const ahead = 180_000
  const account = await toGoogle()
  const id = await watch(account, {})
  // Mail is stamped by the service's clock, which is three minutes behind the one faked here.
  const arrive = (mail: string) => google.mails.push(arrived(mail, Date.now() - ahead))
  // Ten minutes old by this clock and seven by the service's, so it came before the trigger was
  // set and must start nothing.
  google.mails.push(arrived('a0', Date.now() - 600_000))
  await poll()
  // The looks are two minutes apart, but each mail is stamped three minutes before the previous
  // look. Asking only for what came since that look would miss all ten.
  for (let mail = 1; mail <= 10; mail++) {
    arrive(`a${mail}`)
    vi.setSystemTime(Date.now() + 120_000)
    await poll()
  }
  expect(contexts(id)).toHaveLength(10)

  // A trigger that is set later has nothing to do with these, nor with what came while nobody watched.
  const later = await watch(account, {})
  await poll()
  expect(contexts(later)).toEqual([])
  // With both triggers cleared nobody watches the account. The mail that comes three days later
  // belongs to no workflow, and a watch set a day after it mustn't reach back to it.
  for (const each of [id, later]) await request('workflow:clearExternalTrigger', each)
  await poll()
  vi.setSystemTime(Date.now() + 3 * 86_400_000)
  arrive('b1')
  vi.setSystemTime(Date.now() + 86_400_000)
  const last = await watch(account, {})
  await poll()
  await poll()
  expect(contexts(last)).toEqual([])

  // A clock that was two hours ahead until it was set right.
  vi.setSystemTime(Date.now() - 7_200_000)
  // A look with the clock just set back. The times noted before now lie ahead of it, and mustn't
  // keep the next mail from starting its run.
  await poll()
  arrive('c1')
  await poll()
  expect(contexts(last)).toHaveLength(1)
  vi.useRealTimers()
})

test.each([
  // What the clock shows while it is wrong, whether Gmail can be asked meanwhile, and the runs for the mail that waits then and the next one.
  ['years behind, after a short break', -6 * 365, false, 0.001, 2],
  ['years behind, after weeks', -6 * 365, false, 21, 1],
  ['weeks behind', -21, true, 0.001, 2],
  ['hours ahead', 0.2, true, 0.001, 2],
])(
  'a clock that is %s for a while starts no run for old mail',
  async (_, daysWrong, isReachable, daysOff, runs) => {
    vi.useFakeTimers({ toFake: ['Date'] })
    const day = 86_400_000
    const account = await toGoogle()
    // Thirty mails from one to thirty days old. A look that reckoned from a wrong clock could
    // reach back to some of them, and their subjects would then show up among the runs.
    for (let mail = 0; mail < 30; mail++)
      google.mails.push(arrived(`a${mail}`, Date.now() - (mail + 1) * day))
    const id = await watch(account, {})
    await poll()
    await poll()
    // The application is closed, and a mail comes.
    let now = Date.now() + (daysOff * day) / 2
    // The mail comes halfway through the break. With a break of 21 days it is 10.5 days old at the
    // restart; with 0.001 days, which is about 86 seconds, it is under a minute old.
    google.mails.push(arrived('b1', now, 'meanwhile'))
    now += (daysOff * day) / 2
    vi.setSystemTime(now + daysWrong * day)
    // The next import gives a poller without anything held in memory, as after a restart. It has
    // only what was stored to go by.
    vi.resetModules()
    const anew = await import('./poller.ts')
    anew.startEventPoller()
    for (let look = 0; look < 2; look++) {
      // Set anew before each look, as a refusal lasts for one only. In these cases nothing can be
      // read while the clock is wrong.
      if (!isReachable) google.refuse(500, 'Backend Error')
      await anew.pollOnce()
    }
    vi.setSystemTime(now + 60_000)
    await anew.pollOnce()
    google.mails.push(arrived('b2', Date.now(), 'next'))
    vi.setSystemTime(now + 120_000)
    await anew.pollOnce()
    const started = contexts(id).map(context => /Subject: (.*)/.exec(context ?? '')?.[1])
    vi.useRealTimers()
    // A negative slice takes from the end: 2 keeps both subjects, 1 only “next”. So after weeks
    // the waiting mail is left alone, but what comes from then on isn't.
    expect(started).toEqual(['meanwhile', 'next'].slice(-runs))
  },
)

test.each([
  ['at once', 0.5, 0, 1],
  ['the next morning, once it has been told that they wait', 5, 10, 1],
  ['the next morning, after a short failure', 0.1, 10, 0],
])(
  'mails that came while Gmail couldn’t be read start runs after a restart %s',
  async (_, hours, closed, runs) => {
    vi.useFakeTimers({ toFake: ['Date'] })
    const id = await watch(await toGoogle(), {})
    await poll()
    const end = Date.now() + hours * 3_600_000
    google.mails.push(arrived('b1', Date.now() + 60_000))
    // A failed look every six minutes: half an hour gives 5 of them, five hours give 50, and 0.1
    // hours give one. The length of the failure decides whether the mail still counts after a long
    // break.
    while (Date.now() < end) {
      google.refuse(500, 'Backend Error')
      await poll()
      vi.setSystemTime(Date.now() + 360_000)
    }
    vi.setSystemTime(Date.now() + closed * 3_600_000)
    vi.resetModules()
    const anew = await import('./poller.ts')
    // The second look shows that the mail doesn't start another run once it has started one.
    await anew.pollOnce()
    await anew.pollOnce()
    vi.useRealTimers()
    expect(contexts(id)).toHaveLength(runs)
  },
)

test('in a restored workspace, mail that was just answered starts nothing, and new mail does', async () => {
  const id = await watch(await toGoogle(), {})
  google.mails.push(arrived('a1', Date.now() - 30_000))
  await poll()
  expect(contexts(id)).toHaveLength(1)
  // Takes away what was noted as seen. By its id alone, the mail that has just had its run would
  // now look new.
  forgetSeenEvents()
  vi.resetModules()
  const restarted = await import('./poller.ts')
  // Stamped a second ahead, so it is later than everything noted up to here, while the first mail
  // is earlier.
  google.mails.push(arrived('a2', Date.now() + 1000))
  await restarted.pollOnce()
  expect(contexts(id)).toEqual([expect.stringContaining('a1'), expect.stringContaining('a2')])
})

test('what a restore has noted of an account holds for each of its workflows', async () => {
  const account = await toGoogle()
  const [id, other] = [await watch(account, {}), await watch(account, {})]
  // The time is stored by account, not by workflow. The second key belongs to no account and must
  // not turn up among the watches.
  setAppPref('event_poller_mail', JSON.stringify({ [account]: Date.now() - 300_000, gone: 1 }))
  // The module is loaded anew so that it starts from the stored value and not from what it already
  // holds.
  vi.resetModules()
  const { getMailWatches } = await import('./mail.ts')
  expect([...getMailWatches().keys()].toSorted()).toEqual([id, other].toSorted())
})

// Plain lower-casing fails on these. An accent may be missing in capitals; “İ” becomes an “i” with
// an extra dot mark; and “I” becomes a dotted “i”, though Turkish means “ı”.
test.each([
  ['réservation', 'RESERVATION CONFIRMEE'],
  ['sipariş', 'YENİ SİPARİŞ'],
  ['ışık', 'IŞIK SİPARİŞİ'],
])('the filter “%s” finds “%s”', async (subjectFilter, subject) => {
  const id = await watch(await toGoogle(), { subjectFilter })
  google.mails.push(arrived('a1', Date.now(), subject), arrived('a2', Date.now(), 'Lunch'))
  await poll()
  expect(contexts(id)).toHaveLength(1)
})

test('of dates, only new ones start runs', async () => {
  const account = await toGoogle()
  const id = await watch(account, {
    capabilitySource: 'rest',
    capabilityName: 'events.list',
    productId: 'google_calendar',
  })
  const now = new Date().toISOString()
  google.events.set('dentist', { status: 'cancelled' })
  // Made long ago and changed just now, as when a guest answers. Only the time of making may
  // count.
  google.events.set('answered', { created: '2026-01-05T09:00:00Z', updated: now })
  google.events.set('new', { created: now })
  // Nobody knows when this one was made.
  google.events.set('imported', { created: '0000-12-31T00:00:00.000Z' })
  await poll()
  // Of a weekly date, next week's is moved.
  google.events.set('new_20270112T090000Z', { created: now, recurringEventId: 'new' })
  // The moved date has an id of its own, but its series, `new`, has started a run already, so it
  // starts none. The guest's date below names a series that was not seen, and does start one.
  await poll()
  // A guest who is asked to a single date of somebody's series hasn't seen that.
  google.events.set('invited', { created: now, recurringEventId: 'unseen' })
  await poll()
  expect(contexts(id)).toEqual(
    ['new', 'imported', 'invited'].map(each => expect.stringContaining(`"${each}"`)),
  )

  // A clock that was ahead doesn't have the next looks ask for what comes hours later.
  db.run("UPDATE connector_watches SET checked_at = '2099-01-01T00:00:00.000Z' WHERE workflow_id = ?", [id])
  await poll()
  const { checked = '' } =
    db.get<{ checked: string }>('SELECT checked_at AS checked FROM connector_watches WHERE workflow_id = ?', [
      id,
    ]) ?? {}
  // The look has to bring the stored time back to the present or earlier. If no row were found,
  // the empty text would parse to NaN, and the comparison would fail as well.
  expect(Date.parse(checked)).toBeLessThanOrEqual(Date.now())
})

test('what colleagues put into a company’s shared drives starts nothing', async () => {
  google.files.clear()
  const files = { capabilitySource: 'rest', productId: 'google_drive', capabilityName: 'files.list' } as const
  const id = await watch(await toGoogle(), files)
  await poll()
  // A second ahead, so that both files are surely newer than the watch. What tells them apart is
  // then only that one lies in a shared drive.
  const createdTime = new Date(Date.now() + 1000).toISOString()
  google.files.set('f1', { name: 'Offer', createdTime })
  google.files.set('f2', { name: 'Minutes of the board', createdTime, isShared: true })
  await poll()
  expect(contexts(id)).toEqual([expect.stringContaining('Offer')])
})

test('only files from after a workflow began to watch start runs, though the clock was behind for a while', async () => {
  google.files.clear()
  const hour = 3_600_000
  google.files.set('old', { name: 'Old', createdTime: new Date(Date.now() - hour).toISOString() })
  const files = { capabilitySource: 'rest', productId: 'google_drive', capabilityName: 'files.list' } as const
  const id = await watch(await toGoogle(), files)
  await poll()
  google.files.set('new', { name: 'New', createdTime: new Date(Date.now() + 1000).toISOString() })
  // Five hours back puts the clock before the old file, which is one hour old. If this look moved
  // the start of the watch to its own time, that file would seem new afterwards.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() - 5 * hour })
  await poll()
  vi.useRealTimers()
  await poll()
  await poll()
  expect(contexts(id)).toEqual([expect.stringContaining('New')])
})

test('a new file starts its run, though the clock was ahead as the workflow began to watch', async () => {
  google.files.clear()
  const files = { capabilitySource: 'rest', productId: 'google_drive', capabilityName: 'files.list' } as const
  // The watch begins five hours ahead of the true time. The file made later carries a true time,
  // which lies before that beginning, and must start its run all the same.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 5 * 3_600_000 })
  const id = await watch(await toGoogle(), files)
  await poll()
  vi.useRealTimers()
  await poll()
  google.files.set('offer', { name: 'Offer', createdTime: new Date().toISOString() })
  await poll()
  expect(contexts(id)).toEqual([expect.stringContaining('Offer')])
})

test('a row that somebody is typing starts its run when it is whole, or when the user asks', async () => {
  // The sheet holds this array, so rows are typed, corrected and removed in place. The heading has
  // two columns, and a row with one cell counts as unfinished.
  const rows = [['Name', 'Address']]
  google.spreadsheets.set('s1', { Orders: rows })
  const id = await watch(await toGoogle(), SHEET)
  const typed = () => contexts(id).map(context => /Row \d+: (.*)/.exec(context ?? '')?.[1])
  rows.push(['Ann'])
  await pollOnce()
  expect(typed()).toEqual([])
  rows[1]?.push('ann@example.org')
  rows.push(['Bob', 'bob@example.org'], ['Carl'])
  // Ann's row is whole now and Bob's came whole, so both start. Carl's has one cell of two and
  // waits.
  await pollOnce()
  expect(typed()).toEqual(['Ann | ann@example.org', 'Bob | bob@example.org'])
  // Carl's row is the same as at the look before, so it is taken as finished, although a cell is
  // missing.
  await pollOnce()
  expect(typed().slice(2)).toEqual(['Carl'])
  rows.push(['Dora'])
  // The look that the user asks for doesn't wait for the missing cell.
  await poll()
  expect(typed().slice(3)).toEqual(['Dora'])

  // However much else changes meanwhile, none is lost.
  rows.push(['Emil'], ['Fay', 'fay@example.org'])
  await pollOnce()
  // An old row is corrected while Emil's is still held back. After the next look Bob's row is
  // taken out too, so all rows below move up by one while Gus's waits.
  rows[1]?.splice(0, 1, 'Anna')
  rows.push(['Gus'])
  await pollOnce()
  rows.splice(2, 1)
  await pollOnce()
  // Sorted, since only the set of runs matters: each of the three starts one, and neither the
  // correction nor the move starts any.
  expect(typed().slice(4).toSorted()).toEqual(['Emil', 'Fay | fay@example.org', 'Gus'])

  // Nor one whose first word was corrected.
  rows.push(['jhon'])
  await pollOnce()
  // The waiting row is replaced by one that shares no cell with it. It must count as the same row,
  // now finished, and give one run and not two.
  rows.splice(-1, 1, ['John', 'john@example.org'])
  await pollOnce()
  expect(typed().slice(7)).toEqual(['John | john@example.org'])

  // Nor one that is never the same, such as with the time in it.
  const end = rows.length
  // The row differs at each of eight looks, so it is never found unchanged. It still gets its run,
  // and just one: 8 runs before, 9 after.
  for (let look = 0; look < 8; look++) {
    rows[end] = [`12:0${look}`]
    await pollOnce()
  }
  expect(typed()).toHaveLength(9)
})

test('a sheet that is gone stops its workflow after an hour, which is told once, until the sheet is back', async () => {
  google.spreadsheets.set('s1', { Orders: [['Name']] })
  const account = await toGoogle()
  vi.useFakeTimers({ toFake: ['Date'] })
  // Set back by three steps of 61 minutes and 40 seconds. The two steps made below then still
  // leave the clock behind the real one.
  vi.setSystemTime(Date.now() - 3 * 3_700_000)
  const id = await watch(account, SHEET)
  const stopped = () => request('workflow:listStopped')
  const told = async () =>
    (await request('event:list', 'ws-default')).filter(({ type }) => type === 'workflowStopped').length
  // Events of earlier tests aren't deleted, so the test counts what is added to this number.
  const before = await told()
  google.spreadsheets.delete('s1')
  await poll()
  expect(await stopped()).toEqual({})
  for (let look = 0; look < 2; look++) {
    vi.setSystemTime(Date.now() + 3_700_000)
    // An application that was closed for hours has to look first.
    if (look === 0) expect(await stopped()).toEqual({})
    // The first of these looks comes more than an hour after the failure began, the second more
    // than two. Both find the sheet gone, yet the user is told once.
    await poll()
  }
  expect(await stopped()).toEqual({
    [id]: 'It can’t see any more what is new: The spreadsheet was deleted, or this account may not see it any more. See to that there, or choose another trigger.',
  })
  expect((await told()) - before).toBe(1)
  // Kaelo reads it among what it takes for ours, so a service has no say there.
  const [workflow] = await request('workflow:list')
  expect(workflow && whyStopped(workflow)).toMatch(/^It can’t see any more what is new\. See/)
  google.spreadsheets.set('s1', { Orders: [['Name']] })
  await poll()
  expect(await stopped()).toEqual({})
  vi.useRealTimers()
})

test('mails wait for a workflow that lacks an agent, and start it once it has one', async () => {
  const account = await toGoogle()
  const [id, other] = [await watch(account, {}), await watch(account, {})]
  const add = { workflowId: id, stepOrder: 1, instructionTemplate: 'Sum it up', outputType: 'None' } as const
  // No agent has this id, so the workflow can't start. The other workflow of the account has no
  // such step and shows that the mail itself is found.
  const step = await request('workflow:addStep', { ...add, agentId: 'gone' })
  vi.useFakeTimers({ toFake: ['Date'] })
  const internalDate = String(Date.now())
  google.mails.push({
    id: 'e1',
    internalDate,
    payload: { headers: [{ name: 'Subject', value: 'Early' }] },
    snippet: '',
  })
  expect(await poll()).toEqual({ ok: true })
  expect([contexts(id).length, contexts(other).length]).toEqual([0, 1])
  vi.setSystemTime(Date.now() + 1_800_000)
  await poll()
  // Without the step nothing is in the way any more. The mail is half an hour old by now and must
  // still be there for it; the second look after this mustn't use it twice.
  await request('workflow:deleteStep', step?.id ?? '')
  await poll()
  await poll()
  expect([contexts(id).length, contexts(other).length]).toEqual([1, 1])
  vi.useRealTimers()
})

test('mails wait while the account in which a step acts lets nobody in, unless that is an MCP server', async () => {
  const watched = await toGoogle()
  // One account in which a step's sign-in matters and one that is an MCP server. The workflows
  // made for them are otherwise alike.
  const ended = [await toGoogle(), await connect('custom_mcp', {}, mcp.address)]
  const { id: agentId } = createAgent({ workspaceId: 'ws-default', name: 'Mira', icon: '', color: '' })
  const ids: string[] = []
  for (const platformCredentialId of ended) {
    const workflowId = await watch(watched, {})
    const step = {
      workflowId,
      agentId,
      stepOrder: 1,
      name: 'Enter',
      instructionTemplate: 'Enter it',
    } as const
    const stepConfig = { platformId: 'google_calendar', platformCredentialId }
    await request('workflow:addStep', { ...step, outputType: 'PlatformAction', stepConfig })
    ids.push(workflowId)
  }
  // Without a condition, this marks the watched account as well. Its mail is read nevertheless, as
  // the run of the second workflow shows.
  db.run('UPDATE platform_credentials SET is_valid = 0')
  google.mails.push(arrived('e5', Date.now()))
  await poll()
  const started = () => ids.map(id => contexts(id).length)
  expect(started()).toEqual([0, 1])
  expect(await request('workflow:listStopped')).toEqual({
    [ids[0] ?? '']: expect.stringMatching(/step “Enter” acts, no longer lets DuvevOV in\. .* has waited/),
  })
  // It works again, as an agent has found.
  await withServiceToken(ended[0] ?? '', async () => 'an answer')
  await poll()
  expect(started()).toEqual([1, 1])
  // An earlier version has marked it for less, or its vendor lets it in again.
  db.run('UPDATE platform_credentials SET is_valid = 0')
  google.mails.push(arrived('e6', Date.now()))
  // Checks the marked accounts anew, before the look. Both can be used again, so neither workflow
  // has to wait with the new mail.
  await verifyConnectorCredentials()
  await poll()
  expect(started()).toEqual([2, 2])
})

test.each([
  ['a weekend', 3, 3],
  ['two months', 60, 14],
])('after %s without sign-in, mail of the last 14 days at most starts runs', async (_, days, runs) => {
  vi.useFakeTimers({ toFake: ['Date'] })
  const account = await toGoogle()
  const id = await watch(account, {})
  await poll()
  google.withdraw()
  await poll()
  const reason = (await request('workflow:listStopped'))[id]
  expect(reason).toMatch(/Sign in again .* mail that has waited, going back 14 days at most\.$/)
  for (let day = 0; day < days; day++) {
    // Each mail comes one hour after a look and 23 hours before the next. At the new sign-in the
    // fourteenth newest is 13 days and 23 hours old and still counts; the fifteenth is a day older
    // and doesn't.
    google.mails.push(arrived(`d${day}`, Date.now() + 3_600_000))
    vi.setSystemTime(Date.now() + 86_400_000)
    await poll()
  }
  await request('platform:setCredentials', account, signedIn(google.issue(['https://mail.google.com/'])))
  await poll()
  await poll()
  vi.useRealTimers()
  expect(contexts(id)).toHaveLength(runs)
})

test('mails wait where the steps lead back to themselves, and the workflow says so', async () => {
  const id = await watch(await toGoogle(), {})
  const { id: agentId } = createAgent({ workspaceId: 'ws-default', name: 'Mira', icon: '', color: '' })
  const add = { workflowId: id, agentId, instructionTemplate: 'Write', outputType: 'None' } as const
  const [write, check] = [
    await request('workflow:addStep', { ...add, stepOrder: 1, name: 'Write' }),
    await request('workflow:addStep', { ...add, stepOrder: 2, name: 'Check' }),
  ]
  await request('workflow:addEdge', { fromStepId: write?.id ?? '', toStepId: check?.id })
  // The second edge closes the circle. Its id is kept because taking away this one edge is what
  // lets the waiting mail start its run.
  const back = await request('workflow:addEdge', { fromStepId: check?.id ?? '', toStepId: write?.id })
  google.mails.push(arrived('c1', Date.now()))
  await poll()
  expect(contexts(id)).toEqual([])
  expect(await request('workflow:listStopped')).toEqual({
    [id]: expect.stringMatching(/^Cycle detected in workflow: Write → Check → Write\. .*take away the way/),
  })
  await request('workflow:deleteEdge', back.id)
  await poll()
  expect(contexts(id)).toHaveLength(1)
})

test('what a list holds at first starts nothing, nor does an old item that moves up', async () => {
  const issue = (number: number, created_at = '2020-01-01') => ({ number, created_at })
  // These are in the list as the trigger is set, so they are its baseline.
  issues.push(issue(3), issue(2))
  const account = await connect('custom_mcp', {}, mcp.address)
  const id = await watch(account, {
    capabilitySource: 'mcp',
    capabilityName: 'list_issues',
    idField: 'number',
  })
  // The trigger can be set, but the tool isn't marked as read-only. The looks must refuse to call
  // it and say so, without keeping the other workflow from its run.
  const closing = await watch(account, { mcpTool: 'close_issue' })
  // Issue 4 is new. Issue 1 wasn't in the list before either, but its date is from long ago: it
  // has only moved up because another went. So one run is expected, not two.
  issues.splice(0, 2, issue(4, new Date().toISOString()), issue(3), issue(1))
  const { problems } = await poll()
  expect(problems).toEqual([expect.stringContaining('"close_issue" is not annotated read-only')])
  await poll()
  expect(contexts(id)).toEqual([expect.stringMatching(/^New list_issues event:\n\{\n {2}"number": 4/)])
  expect([contexts(closing), mcp.ran.includes('close_issue')]).toEqual([[], false])
})

test('what is new in a list that its server names after it starts a run, also where something else has gone', async () => {
  issues.push({ id: 't1' }, { id: 't2' })
  const tickets = { capabilityName: 'list_tickets', listField: 'tickets' }
  const id = await watch(await connect('custom_mcp', {}, mcp.address), {
    capabilitySource: 'mcp',
    ...tickets,
  })
  await poll()
  // One ticket goes as another comes, so the total stays at 2. Only the ids show that there is
  // something new.
  issues.splice(0, 2, { id: 't3' }, { id: 't2' })
  await poll()
  expect(contexts(id)).toEqual([expect.stringContaining('t3')])
})

test.each([
  ['list_in_python', undefined],
  // As it was stored where the list was empty at first.
  ['list_in_python', 'result'],
  ['text_in_python', 'tickets'],
  ['list_rows', undefined],
])(
  'each new entry of %s starts one run, wherever it stands in the answer',
  async (capabilityName, listField) => {
    const account = await connect('custom_mcp', {}, mcp.address)
    const config = { capabilitySource: 'mcp', capabilityName, idField: 'number', listField } as const
    const id = await watch(account, config)
    await poll()
    issues.push({ number: 1 })
    await poll()
    issues.push({ number: 2 }, { number: 3 })
    await poll()
    await poll()
    // Runs come in the order in which the entries were added, though 2 and 3 were found at the
    // same look.
    expect(contexts(id)).toEqual([1, 2, 3].map(number => expect.stringContaining(`"number": ${number}`)))

    // Earlier versions saw nothing there, so all of it would be new to what they have stored.
    const source = JSON.stringify([
      account,
      'custom_mcp',
      capabilityName,
      'number',
      ...[listField ?? []].flat(),
    ])
    // Puts back a stored source of another form and, with the next line, forgets all entries seen.
    // The following look must take the three entries for known and not start them again.
    db.run('UPDATE connector_watches SET source = ? WHERE workflow_id = ?', [source, id])
    db.run('DELETE FROM connector_seen_events')
    if (listField !== 'result') await poll()
    expect(contexts(id)).toHaveLength(3)
  },
)

test('a trigger asks the connection’s own server, whatever others are called', async () => {
  const other = await startMcp([{ name: 'list_issues', readOnly: true }])
  other.now.admits = 'anybody'
  const account = await connect('custom_mcp', {}, mcp.address)
  await request('platform:mcpAddEndpoint', account, 'archive', other.address)
  // Verifies the account's own server first, for which no product is named, and then the one
  // called `archive`. Both offer `list_issues`.
  for (const product of [undefined, 'archive']) await request('platform:mcpVerify', account, product)
  const id = await watch(account, { capabilitySource: 'mcp', capabilityName: 'list_issues' })
  // No look comes between the watch and this entry. It starts a run because the list was already
  // noted, still empty, as the trigger was set.
  issues.push({ id: 'i1' })
  await poll()
  expect([contexts(id).length, other.ran]).toEqual([1, []])
})

test('a list that its server was too busy to give as the watch began starts nothing once it is there', async () => {
  issues.push({ id: 'i1' }, { id: 'i2' })
  const account = await connect('custom_mcp', {}, mcp.address)
  isBusy = true
  const workflow = await request('workflow:create', { name: 'Watch' })
  const id = workflow?.id ?? ''
  const config = { capabilitySource: 'mcp', capabilityName: 'list_issues' } as const
  // Requested directly and not through watch(), because the test needs the answer: its error has
  // to carry what the server said.
  const set = await request('workflow:setExternalTrigger', id, account, config)
  isBusy = false
  // The first time the list can be read. The two entries in it become the baseline now, and only
  // what is added after this is new.
  await poll()
  const due = '2026-12-30T09:00:00Z'
  issues.push({ id: 'i3', due })
  await poll()
  // The date has to appear in the run's text as the server wrote it. `[^]*` matches line breaks
  // too, so other lines may stand between id and date.
  expect(contexts(id)).toEqual([expect.stringMatching(`i3[^]*"${due}"`)])
  expect(set.error).toContain('ratelimited')
})

test.each([
  ['me.messages.list', 'microsoft_365', microsoft.mails],
  ['me.events.list', 'microsoft_365', microsoft.events],
] as const)('%s is read to its end', async (capabilityName, productId, all) => {
  const item = (id: number) => ({ id: `m${id}`, receivedDateTime: new Date().toISOString() })
  // This list belongs to the shared service and isn't emptied between tests.
  all.length = 0
  all.push(item(0))
  const account = await connect(productId, signedIn(microsoft.issue([])))
  const id = await watch(account, { capabilitySource: 'rest', capabilityName, productId })
  // The user's own address with a capital letter. What comes from the user starts nothing, however
  // the address is written.
  const own = { ...item(100), from: { emailAddress: { address: 'Ann@example.org' } } }
  const hidden = ['bin', 'junk'].map((parentFolderId, at) => ({ ...item(101 + at), parentFolderId }))
  // With the entry from before the watch and the user's own, the list holds 47, and mail has two
  // more in the bin and the junk folder. Exactly 45 runs show that it was read to the end and that
  // these were left out.
  all.push(...Array.from({ length: 45 }, (_, at) => item(at + 1)), own)
  if (capabilityName === 'me.messages.list') all.push(...hidden)
  await poll()
  await poll()
  expect(contexts(id)).toHaveLength(45)
})

test('a run that a new appointment starts reads its hour by the user’s clock', async () => {
  // This zone is five and a half hours ahead of UTC, so both the hour and the minutes have to
  // change.
  vi.stubEnv('TZ', 'Asia/Kolkata')
  microsoft.events.length = 0
  const account = await connect('microsoft_365', signedIn(microsoft.issue([])))
  const config = { capabilitySource: 'rest', capabilityName: 'me.events.list', productId: 'microsoft_365' }
  const id = await watch(account, config as ConnectorTriggerConfig)
  await poll()
  // The time has no offset in it; the zone stands in a field beside it. Whoever reads the time
  // alone would take 09:00 for the user's own hour.
  const at = (hour: string) => ({ dateTime: `2026-03-04T${hour}:00.0000000`, timeZone: 'UTC' })
  microsoft.events.push({ id: 'e1', subject: 'Dentist', start: at('09:00'), end: at('20:00') })
  await poll()
  vi.unstubAllEnvs()
  const [context = ''] = contexts(id)
  expect(context).toContain('"2026-03-04T14:30"')
  // 20:00 and five and a half hours make 01:30 of the next day, so the date has to move along with
  // the hour.
  expect(context).toContain('"2026-03-05T01:30"')
})

test('one failing source ends neither the pass nor the account, except for a refused sign-in', async () => {
  const account = await toGoogle()
  google.spreadsheets.set('s1', { Blatt: [] })
  google.spreadsheets.set('s2', { Blatt: [] })
  await watch(account, SHEET, 'Lost')
  const id = await watch(account, { ...SHEET, spreadsheetId: 's2' })
  google.spreadsheets.delete('s1')
  google.spreadsheets.set('s2', { Blatt: [['New']] })
  // The lost sheet is watched by the workflow set first, and the second one's row still starts its
  // run at the same look.
  expect(await poll()).toEqual({
    ok: true,
    problems: ['The spreadsheet was deleted, or this account may not see it any more.'],
  })
  expect(contexts(id)).toHaveLength(1)
  const isValid = async () => (await request('platform:list', 'ws-default'))[0]?.isValid
  // A missing sheet says nothing of the sign-in, so the account stays valid. Once the token itself
  // is refused, it doesn't.
  expect(await isValid()).toBe(true)
  google.withdraw()
  await poll()
  expect(await isValid()).toBe(false)
})
