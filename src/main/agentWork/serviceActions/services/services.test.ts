/*
 * Runs operations of several services against test servers and checks three things: what they
 * answer, what `prepare` makes of an input before the user is asked, and what the servers hold
 * afterwards. The servers are started first, then their addresses are put in place of the real
 * ones, and only then are the modules under test loaded. Tests mostly find an operation by name
 * through `loadService` and call its `prepare` or `run` with a token that a server has issued. The
 * servers' files, events, mails and calendar are shared by the tests and last from one to the
 * next, so several tests clear or overwrite them, and some count on what is left.
 */
import { expect, test, vi } from 'vitest'
import { DISCOVERY } from '../../../../../test/services/discovery.ts'
import { startGoogle } from '../../../../../test/services/google.ts'
import { startMicrosoft } from '../../../../../test/services/microsoft.ts'
import { githubIssue, githubRepository, stripeInvoice } from '../../../../../test/services/samples.ts'
import { serve } from '../../../../../test/services/serve.ts'
import { replaceAddresses } from '../../../../../test/vendors/index.ts'

// Vitest hoists this above the imports, so modules that are loaded later get the changed timers
// too. Everything else in the module stays as it is.
vi.mock(import('node:timers/promises'), async original => ({
  ...(await original()),
  // A wait ends at once, so code that pauses before it tries again doesn't slow the tests. The
  // cast is there because the plain promise doesn't fit the generic signature.
  setTimeout: () => Promise.resolve() as never,
}))

/** An order for each of the last days, the newest first. */
const orders = Array.from({ length: 230 }, (_, index) => ({ id: `in_${index}`, created: secondsOf(-index) }))
/**
 * Odd numbers are pull requests and even ones are issues: spreading the 0 of an even number adds
 * no field. Of 130 entries, 65 are therefore real issues, which is the count expected below.
 */
const issues = Array.from({ length: 130 }, (_, number) => ({
  number,
  ...(number % 2 && { pull_request: {} }),
}))

/**
 * Nine o'clock in local time, since a date and time without an offset is read as local, in the
 * whole seconds that Stripe uses. `orders` calls this further up, which works only because
 * function declarations are hoisted; as a constant it would fail there.
 */
function secondsOf(days: number): number {
  return Date.parse(`${dayOf(days)}T09:00`) / 1000
}

/**
 * The day that lies so many days from today, as YYYY-MM-DD; negative numbers go back.
 */
function dayOf(days: number): string {
  // The local calendar day is written into a UTC date, so `toISOString` can't shift it to the day
  // before or after. `Date.UTC` also carries over the ends of months: on 31 January, `dayOf(1)`
  // asks for 32 January and gets 1 February.
  const today = new Date()
  const day = new Date(Date.UTC(today.getFullYear(), today.getMonth(), today.getDate() + days))
  return day.toISOString().slice(0, 10)
}

/** Every second one has ended. */
const subscriptions = orders.slice(0, 60).map((order, at) => ({
  ...order,
  status: at % 2 ? 'canceled' : 'active',
}))

/**
 * Pages as Stripe does, by the id of the last entry that was seen. With a limit of 100, the 230
 * orders come as 0 to 99, 100 to 199 and 200 to 229, and `has_more` is false with the third page.
 */
const stripe = await serve(({ url }) => {
  const { pathname, searchParams: query } = new URL(url)
  const since = Number(query.get('created[gte]') ?? 0)
  const status = query.get('status')
  // Those that have ended are left out unless they are asked for.
  const isWanted = (each: string) => status === 'all' || (status ? each === status : each !== 'canceled')
  // The status matters for subscriptions alone. Of the 60, the 30 with an even index are active,
  // and these are what comes without a status.
  const all = pathname === '/v1/subscriptions' ? subscriptions.filter(each => isWanted(each.status)) : orders
  const found = all.filter(({ created }) => created >= since)
  // Without `starting_after`, nothing is found, and -1 + 1 starts at the first entry. Otherwise
  // the page starts right behind the entry named.
  const from = found.findIndex(({ id }) => id === query.get('starting_after')) + 1
  const to = from + Number(query.get('limit') ?? 10)
  return Response.json({ object: 'list', data: found.slice(from, to), has_more: to < found.length })
})
/**
 * Pages by number instead of by cursor, and tells nothing about whether more follows. A page
 * behind the end is an empty list.
 */
const github = await serve(({ url }) => {
  const { pathname, searchParams: query } = new URL(url)
  if (pathname === '/user/repos') {
    // Two owners have a repository called “chairs”, so that name alone is ambiguous, while “lamps”
    // is not.
    const names = ['ann/lamps', 'ann/chairs', 'firm/chairs']
    return Response.json(names.map(full_name => ({ full_name, name: full_name.split('/')[1] })))
  }
  // The title repeats the path that was asked for, so a test can tell from the answer which
  // repository was chosen.
  if (pathname.startsWith('/repos/')) return Response.json([{ title: `An issue of ${pathname}` }])
  // Whatever path is left gets the list of issues. With 100 to a page, the second page has entries
  // 100 to 129.
  const [size, page] = [Number(query.get('per_page') ?? 30), Number(query.get('page') ?? 1)]
  return Response.json(issues.slice((page - 1) * size, page * size))
})
const ROOM = { name: 'spaces/jQCFfuBOdN5z', config: { accessType: 'TRUSTED' } }
/**
 * Anything but the request for the description of the interface gets the same room, whatever the
 * method, so this server keeps no changes.
 */
const meet = await serve(({ url }) =>
  Response.json(url.includes('$discovery') ? DISCOVERY['/meet/$discovery/rest?version=v2'] : ROOM),
)
const microsoft = await startMicrosoft()
const google = await startGoogle()
// This has to come before the imports below. Static imports would be evaluated before the first
// statement here, and so before the servers have addresses, which is why these modules are loaded
// with `await import`.
replaceAddresses({ ...google.addresses, ...microsoft.addresses, 'google-meet': meet, github, stripe })
await import('../../../frame/storage/testing.ts')
const { loadService } = await import('./index.ts')
const { withLocalTimes } = await import('./times.ts')
const { whenNotTooSoon } = await import('../../../services/connections/index.ts')

// Five calls a day from tomorrow on: numbers 0 to 4 fall on day 1, and 115 to 119 on day 24. Their
// 120 is more than the usual 20 and less than the most, 200, so it shows whether a time span is
// read to its end.
for (let count = 0; count < 120; count++) {
  const day = dayOf(1 + Math.floor(count / 5))
  const [start, end] = ['09', '10'].map(hour => ({ dateTime: `${day}T${hour}:00:00`, timeZone: 'UTC' }))
  // Both exist, as the list has two hours; the check is there for the type checker, to which
  // destructured entries may be undefined.
  if (start && end) microsoft.calendar.push({ id: `e${count}`, subject: 'Call', start, end })
}

// The columns are the service, the operation, the input, the field with the list, the expected
// count, and whether that is everything. The counts agree with `howManyToRead`: “5” counts as a
// number, and “900” is cut to 200 of the 230 orders. With a first day, `howMany: 20` doesn't limit
// the answer: from 129 days ago until today there are 130 orders, and all are read. For issues,
// the count is that after the pull requests are dropped.
test.each([
  ['stripe', 'list_invoices', {}, 'data', 20, false],
  ['stripe', 'list_invoices', { howMany: '5' }, 'data', 5, false],
  ['stripe', 'list_invoices', { howMany: '900' }, 'data', 200, false],
  ['stripe', 'list_invoices', { from: dayOf(-129), howMany: 20 }, 'data', 130, true],
  ['stripe', 'list_subscriptions', { howMany: 200 }, 'data', 30, true],
  ['stripe', 'list_subscriptions', { status: 'all' }, 'data', 60, true],
  ['github', 'list_issues', {}, 'data', 20, false],
  ['github', 'list_issues', { howMany: 200 }, 'data', 65, true],
  ['microsoft_365', 'me.events.list', { startDateTime: dayOf(0) }, 'value', 120, true],
  ['microsoft_365', 'me.events.list', { $top: 3 }, 'value', 3, false],
] as const)('%s answers %s with %j as far as asked, and says where it goes on', async (...given) => {
  const [platform, name, input, list, count, isWhole] = given
  const { operations } = await loadService(platform)
  // One token does for the three services, because the servers for Stripe and GitHub above look
  // only at the address of a request.
  const token = microsoft.issue([])
  const answer = await operations.find(each => each.name === name)?.run(token, input, false)
  const { incomplete, [list]: entries } = answer as Record<string, unknown>
  // Only the length of the list is compared, along with the lack of `incomplete`, which stands for
  // a whole answer. Putting both into one comparison shows both when it fails.
  expect([entries, incomplete === undefined]).toEqual([expect.objectContaining({ length: count }), isWhole])
})

// A repository can be given by its bare name or by its link. The link settles which “chairs” is
// meant, while the name alone leads to a refusal that lists the candidates.
test.each([
  ['lamps', /An issue of \/repos\/ann\/lamps\/issues/],
  ['https://github.com/firm/chairs', /An issue of \/repos\/firm\/chairs\/issues/],
  ['chairs', /could be any of these: ann\/chairs, firm\/chairs/],
  ['tables', /There is no repository “tables” among yours/],
])('the issues of the repository “%s” are those that are meant', async (repository, told) => {
  const { operations } = await loadService('github')
  const list = operations.find(({ name }) => name === 'list_issues')
  // A refusal is turned into its sentence, so that answers and refusals can be matched in the same
  // way below.
  const answer = list?.run('key', { repository }, false).catch(error => error.sentence)
  expect(JSON.stringify(await answer)).toMatch(told)
})

test.each([
  ['google_calendar', 'events.quickAdd'],
  ['google_sheets', 'spreadsheets.values.batchUpdate'],
  ['google_sheets', 'spreadsheets.batchUpdate/findReplace'],
])('in %s, models aren’t offered %s, whose effect no question could show', async (platform, name) => {
  // The service is loaded twice, without a chosen action and with this one. It must be missing
  // from the first and present in the second, so an action that was chosen by name can still be
  // run.
  const offers = await Promise.all([undefined, name].map(chosen => loadService(platform, chosen)))
  expect(offers.map(({ operations }) => operations.some(each => each.name === name))).toEqual([false, true])
})

test('a formula that was handed over stays a text where a step writes several cells', async () => {
  const name = 'spreadsheets.values.batchUpdate'
  const { operations } = await loadService('google_sheets', name)
  google.spreadsheets.set('s1', { Sales: [] })
  const data = [{ range: 'Sales!A1', values: [['=IMPORTXML("x")']] }]
  const input = { spreadsheetId: 's1', valueInputOption: 'USER_ENTERED', data }
  const token = google.issue(['https://www.googleapis.com/auth/spreadsheets'])
  // The last argument says that a part of the input may be a stranger's text. Together with
  // `USER_ENTERED`, which has Sheets interpret what is written as if it were typed, the formula
  // would otherwise be calculated.
  await operations.find(each => each.name === name)?.run(token, input, true)
  expect(google.spreadsheets.get('s1')).toEqual({ Sales: [['=IMPORTXML("x")']] })
  // A later test expects the file it makes to be the only one in this map, so nothing may stay
  // behind.
  google.spreadsheets.clear()
})

// In `spaces.patch`, `name` belongs both to the path and to the body. The input has to come
// through `prepare` unchanged, and what the room has now, `TRUSTED`, is read to be shown beside
// the new `OPEN`.
test('a room in Google Meet changes, though its name is its address and one of its fields', async () => {
  const { operations } = await loadService('google_meet')
  const input = { name: ROOM.name, config: { accessType: 'OPEN' } }
  const change = operations.find(({ name }) => name === 'spaces.patch')
  expect(await change?.prepare?.('token', input)).toMatchObject({ input, present: ROOM })
})

/**
 * A time as models give it when they leave it blank: an object is there, but the text in it is
 * empty.
 */
const time = { dateTime: '' }
const [start, end] = ['09', '10'].map(hour => ({
  dateTime: `${dayOf(1)}T${hour}:00:00.000Z`,
  timeZone: 'UTC',
}))
const attendees = [{ email: 'bob@x.org' }]
const callAt = (...links: readonly string[]) => ({
  entryPoints: links.map(link => ({ uri: `https://${link}` })),
})
/**
 * What an accepted change carries besides its fields. The tests give only `eventId`; the calendar
 * and the sending of updates are filled in by `prepare`.
 */
const ADDRESS = { eventId: 'standup1', calendarId: 'primary', sendUpdates: 'all' }

// Models often pass along fields that nobody wants changed, so these cases fix which blanks count.
// An empty room is a wish to remove it if nothing else has really changed, even beside nulls or
// repeated values. With a new hour it still counts if it is the only blank, but is dropped as
// filler once the guests are blank too. A new start brings an end along, though none was given. If
// only blanks are left, or the link of a call would change, the user is told why it is refused.
test.each([
  [
    'neither room nor notes',
    { location: '', description: '', attendees: [] },
    { ...ADDRESS, location: '', description: '' },
  ],
  [
    'no room, though all else is passed along',
    { summary: 'Standup', start, end, attendees, location: '' },
    { ...ADDRESS, start, end, attendees, location: '' },
  ],
  [
    'no room, though its place in a series and much that is blank are passed along',
    { summary: 'Standup', originalStartTime: withLocalTimes(start), status: '', location: null },
    { ...ADDRESS, location: null },
  ],
  [
    'no room, though all else is null',
    { summary: null, start: null, attendees: null, description: null, location: '' },
    { ...ADDRESS, location: '' },
  ],
  [
    'another hour and no room, where nothing else is given',
    { start: end, location: '' },
    { ...ADDRESS, start: end, end: expect.anything(), location: '' },
  ],
  [
    'another hour, though all else is blank',
    { start: end, location: '', attendees: null },
    { ...ADDRESS, start: end, end: expect.anything() },
  ],
  [
    'another hour, though its guests are blank as a text',
    { start: end, location: '', attendees: '' },
    { ...ADDRESS, start: end, end: expect.anything() },
  ],
  ['all fields left blank', { location: '', start: time, end: time, sendUpdates: 'all' }, /what to change/],
  [
    'a call elsewhere',
    { conferenceData: callAt('zoom.example/j/1') },
    /calls of its own. https:\/\/zoom.example\/j\/1 can/,
  ],
  [
    'a call of Google’s in place of its own',
    { conferenceData: callAt('meet.google.com/a', 'tel.meet/a') },
    /only be replaced or removed in Google Calendar/,
  ],
])('an event with guests gets %s, or a refusal, but nothing else', async (_, change, expected) => {
  const conferenceData = callAt('teams.example/1')
  const event = {
    summary: 'Standup',
    location: 'Room 1',
    description: 'Bring cake',
    start,
    end,
    originalStartTime: start,
    attendees,
    conferenceData,
  }
  // The same id is written anew for each case, so no case sees what another one did.
  google.events.set('standup1', event)
  const { operations } = await loadService('google_calendar')
  const token = google.issue(['https://www.googleapis.com/auth/calendar'])
  const patch = operations.find(({ name }) => name === 'events.patch')
  // Not awaited yet, since some cases expect a rejection and others a result.
  const prepared = patch?.prepare?.(token, { eventId: 'standup1', ...change })
  if (expected instanceof RegExp) await expect(prepared).rejects.toThrow(expected)
  else expect((await prepared)?.input).toEqual(expected)
})

// The whole event is handed back with one field changed, and only that field may be left beside
// the id. The room given as an empty text must also be put into the object that Outlook takes for
// a location.
test('an event in Outlook changes where that is wanted, though a model passes the rest along', async () => {
  const { operations } = await loadService('microsoft_365')
  const change = operations.find(({ name }) => name === 'me.events.update')
  const location = { displayName: 'Room 1', address: {} }
  const event = { id: 'AAMkAGI2TG93AAA=', subject: 'Standup', location }
  microsoft.calendar.push({ ...event, start: { dateTime: dayOf(1) }, end: { dateTime: dayOf(2) } })
  const changed = async (field: object) =>
    (await change?.prepare?.(microsoft.issue([]), { ...event, ...field }))?.input
  expect(await changed({ location: '' })).toEqual({ id: event.id, location: { displayName: '' } })
  expect(await changed({ subject: 'Daily' })).toEqual({ id: event.id, subject: 'Daily' })
  // Takes away the event pushed above, so the calendar is back to its 120 calls.
  microsoft.calendar.pop()
})

// Whether the other fields are blank or repeat what the file has, neither may reach the update, or
// a move could also rename the file.
test.each([
  ['blank', { name: '', mimeType: null, parents: [] }],
  ['as they are', { name: 'Prices', mimeType: 'text/csv', parents: ['1AbC-the-folder-of-2025'] }],
])('a file that moves keeps its name where a model gives all other fields %s', async (_, others) => {
  const [file, folder] = ['1AbC-the-prices-of-2025', '1AbC-the-folder-of-2026']
  google.files.set(folder, { name: 'Clients' })
  google.files.set(file, { name: 'Prices', mimeType: 'text/csv', parents: ['1AbC-the-folder-of-2025'] })
  const { operations } = await loadService('google_drive')
  const change = operations.find(({ name }) => name === 'files.update')
  const token = google.issue(['https://www.googleapis.com/auth/drive'])
  // The folder is given by its name, and `prepare` has to put its id in place.
  const prepared = await change?.prepare?.(token, { ...others, fileId: file, addParents: 'Clients' })
  expect(prepared?.input).toEqual({ fileId: file, addParents: folder })
  // Repeating the present `parents` is harmless and gets dropped, but another folder there is
  // refused, as a move goes through `addParents`.
  const misplaced = change?.prepare?.(token, { ...others, fileId: file, parents: ['Clients'] })
  await expect(misplaced).rejects.toThrow('takes no “parents” here')
  await change?.run(token, prepared?.input ?? {}, false)
  // The new folder replaces the old one, though the prepared input names only the folder to add.
  expect(google.files.get(file)).toEqual({ name: 'Prices', mimeType: 'text/csv', parents: [folder] })
  google.files.clear()
})

test('of an invoice, money and times read as such, wherever they stand, and counts as counts', async () => {
  const at = secondsOf(0)
  const time = (seconds: number) => new Date(seconds * 1000).toISOString()
  // Placed first, as the newest, so that `howMany: 1` reads just this one.
  orders.unshift(stripeInvoice('in_x', at) as never)
  const { operations } = await loadService('stripe')
  const list = operations.find(({ name }) => name === 'list_invoices')
  const answer = (await list?.run('key', { howMany: 1 }, false)) as { data: object[] }
  const { data } = answer
  // Taken out before anything is compared, so that a failing expectation doesn't leave it among
  // the orders.
  orders.shift()
  // Amounts become text with their currency and keep their sign, and seconds become ISO times, at
  // whatever depth they stand. Plain counts stay numbers: 20,000 pieces at 0.005 EUR make the
  // 100.00 EUR of the line. The period is 2,592,000 seconds, which is 30 days.
  expect(data[0]).toMatchObject({
    total: '119.00 EUR',
    subtotal: '100.00 EUR',
    ending_balance: '-5.00 EUR',
    next_payment_attempt: time(at + 3600),
    total_taxes: [{ amount: '19.00 EUR' }],
    lines: {
      data: [
        {
          amount: '100.00 EUR',
          quantity: 20_000,
          period: { start: time(at), end: time(at + 2_592_000) },
          pricing: { unit_amount_decimal: '0.005 EUR' },
        },
      ],
      total_count: 1,
    },
  })
  expect(data[0]).not.toHaveProperty('footer')
  // What is left out has to save at least a fifth of the length, although amounts and times get
  // longer as text.
  expect(JSON.stringify(data[0]).length).toBeLessThan(JSON.stringify(stripeInvoice('in_x', at)).length * 0.8)
})

test.each([
  ['list_issues', githubIssue('ann/lamps', 7, 'The lamp flickers'), 'https://github.com/ann/lamps/issues/7'],
  ['list_repositories', githubRepository('ann/lamps'), 'https://github.com/ann/lamps'],
])('of what GitHub answers to %s, there is what people read', async (name, entry, html_url) => {
  const sent = JSON.stringify(entry)
  // The server for GitHub runs in this process and answers through `Response.json`, so its next
  // answer is replaced by the sample. Only one call is affected; later ones work as before.
  vi.spyOn(Response, 'json').mockImplementationOnce(() => new Response(`[${sent}]`))
  const { operations } = await loadService('github')
  const answer = await operations.find(each => each.name === name)?.run('key', {}, false)
  expect(answer).toMatchObject({ data: [{ html_url }] })
  const told = JSON.stringify(answer)
  // Neither addresses for programs nor empty fields may remain, since they cost a model room and
  // tell it nothing.
  expect(told).not.toMatch(/api\.github\.com|null/)
  expect(told.length).toBeLessThan(sent.length / 3)
})

test.each([
  ['google_docs', 'documents.create', { text: 'All came.' }, google.documents],
  ['google_sheets', 'spreadsheets.create', { values: [['Lamp', 3]] }, google.spreadsheets],
] as const)(
  '%s makes a file once, though its content comes too soon',
  async (platform, name, input, files) => {
    // The first `set` is the moment when the file is made. The refusal is arranged right then, so
    // it meets the step that writes the content. The inner `set` goes to the real method, because
    // the replacement is already used up.
    vi.spyOn(files as Map<string, unknown>, 'set').mockImplementationOnce((id, file) => {
      google.refuse(429, 'Quota exceeded')
      return (files as Map<string, unknown>).set(id, file)
    })
    const { operations } = await loadService(platform, name)
    const token = google.issue(
      ['documents', 'spreadsheets'].map(each => `https://www.googleapis.com/auth/${each}`),
    )
    // If the whole action simply began again after the refusal, it would make a second file.
    await whenNotTooSoon(async () => operations.find(each => each.name === name)?.run(token, input, false))
    // A list with a single `true` proves two things: there is just one file, and it has its
    // content. This needs the map to be empty before the test.
    expect([...files.values()].map(file => /All came|Lamp/.test(JSON.stringify(file)))).toEqual([true])
  },
)

// Four ways in which a model may say “nobody”: null, an empty text, a list with an empty text, and
// a list with a blank person.
test.each([null, '', [''], [{ address: '', name: '' }]])(
  'a mail in Outlook goes out, though a model gives %j as those who get a copy',
  async ccRecipients => {
    const { operations } = await loadService('microsoft_365')
    const send = operations.find(({ name }) => name === 'me.sendMail')
    // Body and recipient are plain texts here, and the mail that is sent must have them in the
    // nested form that Outlook expects.
    const message = { subject: 'Hi', body: 'Hello', toRecipients: 'bob@x.org', ccRecipients }
    const token = microsoft.issue([])
    await send?.run(token, (await send.prepare?.(token, { message }))?.input ?? {}, false)
    expect(microsoft.sent.pop()).toEqual({
      subject: 'Hi',
      body: { content: 'Hello' },
      toRecipients: [{ emailAddress: { address: 'bob@x.org' } }],
    })
  },
)

// An empty list of rows leaves nothing to write after the file is made, yet the answer still has
// to tell of the new file.
test('a spreadsheet that is made without rows is told as made', async () => {
  const { operations } = await loadService('google_sheets')
  const create = operations.find(({ name }) => name === 'spreadsheets.create')
  const token = google.issue(['https://www.googleapis.com/auth/spreadsheets'])
  expect(await create?.run(token, { title: 'Budget', values: [] }, false)).toMatchObject({ title: 'Budget' })
})

test.each([
  ['append', 'Budget'],
  ['append', "'Budget'"],
  ['get', 'Budget!A1:C9'],
])(
  'to %s rows of the sheet %s, a model learns before any question what the only sheet is called',
  async (name, range) => {
    // The name and the content are kept apart under the same id: the first lets the spreadsheet be
    // found as “Budget”, the second has its only sheet, “Tabelle1”.
    google.files.set('the-budget-of-the-user-2026', { name: 'Budget' })
    google.spreadsheets.set('the-budget-of-the-user-2026', { Tabelle1: [['Lamp', 60]] })
    const { operations } = await loadService('google_sheets')
    const operation = operations.find(each => each.name === `spreadsheets.values.${name}`)
    const token = google.issue(['https://www.googleapis.com/auth/drive'])
    const done = (range: string) => {
      const input = { spreadsheetId: 'Budget', range, values: [['Chair', 80]] }
      // Without a `prepare`, running the operation is the first point at which it can refuse.
      return operation?.prepare ? operation.prepare(token, input) : operation?.run(token, input, false)
    }
    await expect(done(range)).rejects.toThrow(/There is no sheet .*Budget.* but 'Tabelle1'/)
    // The sheet alone, a quoted sheet with a cell, cells without a sheet, and nothing at all are
    // each accepted.
    for (const known of ['Tabelle1', "'Tabelle1'!A1", 'A1:B2', '']) expect(await done(known)).toBeDefined()
  },
)

// The user organizes every event here, so a match on the user's own address says nothing. “Ann”
// therefore means the one event with that word in its title. “meeting” fits two titles in any case
// of letters, “Ben” fits a title and another event's guest, and “example” stands in addresses
// only; these three have to be asked about.
test('an event goes by a word in its title, though Google finds the user’s own name in each', async () => {
  const user = { email: 'ann@example.org', self: true }
  const times = { start: { date: dayOf(2) }, end: { date: dayOf(3) }, organizer: user }
  google.events.clear()
  const titles = { a: 'Team-Meeting', b: 'Call with Ann', c: 'Meeting in Rome', d: 'Ben’s birthday' }
  for (const [id, summary] of Object.entries(titles)) google.events.set(id, { summary, ...times })
  google.events.set('e', { summary: 'Lunch', ...times, attendees: [user, { email: 'ben@example.com' }] })
  const { operations } = await loadService('google_calendar')
  const patch = operations.find(({ name }) => name === 'events.patch')
  const token = google.issue(['https://www.googleapis.com/auth/calendar'])
  const change = (eventId: string) => patch?.prepare?.(token, { eventId, location: 'Room 2' })
  expect((await change('Ann'))?.input).toMatchObject({ eventId: 'b' })
  for (const word of ['example', 'meeting', 'Ben'])
    await expect(change(word)).rejects.toThrow('could be any of these')
})

// The input goes straight to `run`, as with a draft that was prepared earlier. The schema may
// demand a recipient from models, but `run` must not, or such a draft could no longer be made.
test('a draft that waited for its user without a recipient is made, though models have to name one now', async () => {
  const { operations } = await loadService('microsoft_365')
  const create = operations.find(({ name }) => name === 'me.messages.create')
  const written = { subject: 'Hi', body: { content: 'Hello' } }
  expect(await create?.run(microsoft.issue([]), written, false)).toMatchObject({ subject: 'Hi' })
  expect(create?.inputSchema.required).toEqual(['toRecipients', 'body'])
})

// The mail asks for answers at another address than its sender's. That address is taken if no
// recipient is given, and also if the sender is, even in other case of letters. Anybody else who
// is named stays.
test.each([
  ['nobody', '', 'Carl <carl@x.org>'],
  ['the sender', 'no-reply@form.example', 'Carl <carl@x.org>'],
  ['somebody else', 'eve@x.org', 'eve@x.org'],
])('the answer to a web form’s mail, for which a model names %s, goes to %s', async (_, given, to) => {
  const headers = { From: 'Form <No-Reply@form.example>', 'Reply-To': 'Carl <carl@x.org>' }
  const listed = Object.entries(headers).map(([name, value]) => ({ name, value }))
  // Replaces all entries within the same array, as the server holds on to it.
  google.mails.splice(0, Infinity, { id: 'a'.repeat(16), payload: { headers: listed } })
  const { operations } = await loadService('gmail', 'create_draft')
  const draft = operations.find(({ name }) => name === 'create_draft')
  const token = google.issue(['https://mail.google.com/'])
  const input = { replyToMessageId: 'a'.repeat(16), to: given, body: 'Thanks' }
  expect((await draft?.prepare?.(token, input))?.input).toMatchObject({ to })
})

// A search stands where the id of the mail belongs. Mail “b” is newer but from Eve, and “c” is the
// newest from Bob but only a draft, so “a” is the one to be answered.
test('the mail that fits a search is answered, and to all who are named', async () => {
  const mail = (id: string, who: string, internalDate: string, more = {}) => ({
    id: id.repeat(16),
    threadId: 'f'.repeat(16),
    internalDate,
    ...more,
    payload: {
      headers: [
        { name: 'From', value: `${who} <${who}@x.org>` },
        { name: 'Subject', value: 'Lamp' },
      ],
    },
  })
  const draft = { labelIds: ['DRAFT'] }
  google.mails.splice(0, Infinity, mail('a', 'Bob', '1'), mail('b', 'Eve', '2'), mail('c', 'Bob', '3', draft))
  const { operations } = await loadService('gmail', 'create_draft')
  const prepare = operations.find(({ name }) => name === 'create_draft')?.prepare
  const token = google.issue(['https://mail.google.com/'])
  const answer = (to: string) => prepare?.(token, { replyToMessageId: 'from:bob lamp', body: 'Yes', to })
  expect((await answer(''))?.input).toMatchObject({ to: 'Bob <Bob@x.org>', replyToMessageId: 'a'.repeat(16) })
  const both = 'Bob <bob@x.org>, Eve <eve@x.org>'
  expect((await answer(both))?.input).toMatchObject({ to: both })
})

const FILE = 'a-file-of-the-user-with-a-long-id-01'
const slide = (objectId: string, content: string) => ({
  objectId,
  pageElements: [
    { objectId: `${objectId}_1`, shape: { text: { textElements: [{ textRun: { content } }] } } },
  ],
})

/**
 * The passage stands twice, with 90 letters before and between, to show that each place is quoted
 * with 40 letters on either side, or fewer where the text ends. Its dollar sign and brackets would
 * mean something else in a regular expression, so it has to be found literally.
 */
const LONG = `${'x'.repeat(90)}$7 (net)${'y'.repeat(90)}$7 (net).`
const tableCells = ['Lamp\n', '25 euros\n'].map(content => ({
  text: { textElements: [{ textRun: { content } }] },
}))
const table = { pageElements: [{ table: { tableRows: [{ tableCells }] } }] }

// Positions and ids mean nothing to a user, so `called` must say what they stand for. Rows count
// from 0 with an open end: 1 to 3 is A2:Z3, the rows of Bob and Ann. A document's text starts at
// 1, so in “Dear\n Bob, hello\n” the B is at 7, and 7 to 10 is “Bob”. Text to be replaced is
// quoted with the lines it stands in, where the cells of a table's row make one line.
test.each<[string, string, object, object]>([
  [
    'google_sheets',
    'spreadsheets.batchUpdate/sortRange',
    { range: { sheetId: 7_000_001, startRowIndex: 1, endRowIndex: 3 } },
    { spreadsheetId: 'Orders', range: 'New!A2:Z3: Bob | 5\nAnn | 7' },
  ],
  [
    'google_sheets',
    'spreadsheets.batchUpdate/deleteSheet',
    { sheetId: 7_000_001 },
    { sheetId: 'New!A1:Z1000: Who | What\nBob | 5\nAnn | 7' },
  ],
  [
    'google_docs',
    'documents.batchUpdate/updateTextStyle',
    { range: { startIndex: 7, endIndex: 10 } },
    { documentId: 'Letter', range: 'Bob' },
  ],
  [
    'google_docs',
    'documents.batchUpdate/insertPageBreak',
    { location: { index: 7 } },
    { location: 'between “Dear\n ” and “Bob, hello\n”' },
  ],
  [
    'google_slides',
    'presentations.batchUpdate/deleteObject',
    { objectId: 'g2' },
    { objectId: 'Prices of 2025' },
  ],
  [
    'google_slides',
    'presentations.batchUpdate',
    { requests: [{ replaceAllText: { containsText: { text: 'Hello' } } }] },
    { 'requests.0.replaceAllText.containsText': 'Hello, in 1 line:\nHello' },
  ],
  [
    'google_slides',
    'presentations.batchUpdate/replaceAllText',
    { containsText: { text: '5' } },
    { containsText: '5, in 2 lines:\nPrices of 2025\nLamp | 25 euros' },
  ],
  [
    'google_slides',
    'presentations.batchUpdate/replaceAllText',
    { containsText: { text: '$7 (net)' } },
    {
      containsText: `$7 (net), in 2 lines:\n${'x'.repeat(40)}$7 (net)${'y'.repeat(40)}\n${'y'.repeat(40)}$7 (net).`,
    },
  ],
])('%s %s with %j says what that means', async (platform, name, input, called) => {
  // The three kinds of file share one id. The spreadsheet is called “Orders” after this entry, but
  // the document goes by its own title, “Letter”.
  google.files.set(FILE, { name: 'Orders' })
  google.spreadsheets.set(FILE, {
    Old: [],
    New: [
      ['Who', 'What'],
      ['Bob', 5],
      ['Ann', 7],
    ],
  })
  google.documents.set(FILE, { title: 'Letter', text: 'Dear\n Bob, hello\n' })
  google.presentations.set(FILE, {
    title: 'Talk',
    slides: [slide('g1', 'Hello'), slide('g2', 'Prices of 2025\n'), table, slide('g3', LONG)],
  })
  const { operations } = await loadService(platform)
  // The ids for the three services are passed together, so that one input fits whichever service a
  // case is about.
  const ids = { spreadsheetId: FILE, documentId: FILE, presentationId: FILE }
  const token = google.issue(['https://www.googleapis.com/auth/drive'])
  const prepared = await operations.find(each => each.name === name)?.prepare?.(token, { ...ids, ...input })
  expect(prepared?.called).toMatchObject(called)
})

// A replacement across a whole file must be refused before the question if its effect can't be
// shown. The entry in `files` that the table above has left still gives the file a name.
test.each([
  ['google_sheets', 'spreadsheets.batchUpdate', { findReplace: { find: '30', allSheets: true } }],
  ['google_slides', 'presentations.batchUpdate', { replaceAllText: { containsText: { text: '30' } } }],
])('%s %s replaces nothing where nobody could see it before', async (platform, name, request) => {
  const { operations } = await loadService(platform)
  const token = google.issue(['https://www.googleapis.com/auth/drive'])
  // Its name can be read, and what stands in it can't.
  google.presentations.delete(FILE)
  const input = { spreadsheetId: FILE, presentationId: FILE, requests: [request] }
  const prepared = operations.find(each => each.name === name)?.prepare?.(token, input)
  await expect(prepared).rejects.toThrow('Nobody could see')
})
