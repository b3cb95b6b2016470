/*
 * Follows the path from a user's words to a request at a Google or Microsoft service: a capability
 * is found, the instruction becomes its input, the input becomes a request, and the answer is
 * read. One local server stands in for the services and for the descriptions of their interfaces,
 * and it echoes a request as JSON, so a test can compare what was really sent. The tests share two
 * arrays with it: an answer queued in `next` is used before anything else, and `asked` notes what
 * was requested. Tests of refusals and of bodies mostly stop before sending.
 */
import { expect, test } from 'vitest'
import { DISCOVERY } from '../../../../../test/services/discovery.ts'
import { serve } from '../../../../../test/services/serve.ts'
import { replaceAddresses } from '../../../../../test/vendors/index.ts'

// Expected values depend on this zone: midnight on 2026-12-29 is 08:00 UTC here. All the dates
// used with it fall in winter time; in summer, the offset would be seven hours.
process.env.TZ = 'America/Los_Angeles'

/** Serves descriptions, and an interface that answers with the request itself, unless `next` has an answer. */
const next: (() => Response)[] = []
/**
 * Paths with their queries, in the order of arrival. The last test empties this before it counts.
 */
const asked: string[] = []
const url = await serve(async request => {
  // Without the server's own address, what is left is the key under which `DISCOVERY` has a
  // description.
  const where = request.url.slice(url.length)
  asked.push(where)
  // This comes before the look-up of descriptions, so a queued answer can also make the reading of
  // a description fail. Each one is used once.
  const instead = next.shift()
  if (instead) return instead()
  const description = DISCOVERY[where]
  if (description) return Response.json(description)
  const { method, headers } = request
  // `decodeURIComponent` leaves a “+” as it is, so the blanks in the expected addresses also show
  // that blanks were not sent as “+”.
  return Response.json({
    asked: `${method} ${decodeURIComponent(where)}`,
    body: await request.text(),
    headers: Object.fromEntries(headers),
  })
})
// The services with a prefix stay distinguishable in the echo, as in “GET /slides/v1/…”. The two
// at the root differ by their own paths, such as “/drive/v3” and “/v1.0/me”.
replaceAddresses({
  'google-apis': url,
  'google-docs': `${url}/docs`,
  'google-slides': `${url}/slides`,
  'google-meet': `${url}/meet`,
  'microsoft-graph': url,
})
// Static imports would run before any statement above, and so before the addresses are replaced.
// That is why the modules under test are loaded here, with the storage for tests ahead of them.
await import('../../../frame/storage/testing.ts')
const { brief } = await import('./brief.ts')
const { executeCapability, inputFor, requestWith } = await import('./execute.ts')
const { findCapability, listRestActions } = await import('./actions.ts')

/**
 * Fails with the service and the id if nothing is found, so that a misspelt row of a table doesn't
 * look like a fault in building requests.
 */
async function capability(service: string, id: string) {
  const found = await findCapability(service, id)
  if (!found) throw new Error(`${service} has no ${id}`)
  return found
}

/**
 * Builds the request without sending it, for tests that are only about the body.
 */
async function bodyOf(service: string, id: string, instruction: string) {
  const found = await capability(service, id)
  return requestWith(found, inputFor(found, instruction)).body
}

const refusal = (code: number, message: string) =>
  Response.json({ error: { code, message } }, { status: code })

/**
 * Has “-”, “_” and “=” in it, and has to be found among ordinary words and reach the path whole.
 */
const ID = 'AAMkAGI2TG93AAA-_x12='

// A row has the service, the capability, the instruction, a part of the echoed request and perhaps
// a target. A day without a time counts whole when it is an upper limit: `timeMax: 2020-01-01`
// becomes the start of January 2, and `createdTime <= '2026-12-30'` becomes `<
// '2026-12-31T08:00:00.000Z'`. The generated rows show the difference for events: `lt` March 5
// ends at the start of that day (5 + 0), `le` at the start of March 6 (5 + 1).
test.each<[string, string, string, string, string?]>([
  [
    'google_drive',
    'files.list',
    '',
    'GET /drive/v3/files?pageSize=20&fields=nextPageToken,files(id,name,mimeType,createdTime,modifiedTime,size,webViewLink)&orderBy=modifiedTime desc&q=trashed=false',
  ],
  [
    'google_drive',
    'files.list',
    "q: name contains 'FAQ 1', corpora: user",
    "desc&q=(name contains 'FAQ 1') and trashed=false&corpora=user",
  ],
  [
    'google_drive',
    'files.list',
    "q: Ann's lamps",
    "desc&q=(name contains 'Ann\\'s lamps') and trashed=false",
  ],
  ['google_drive', 'files.get', 'file id: 1AbC-xyz', 'GET /drive/v3/files/1AbC-xyz?fields=*'],
  ['google_drive', 'files.delete', 'Delete the file id: "1AbC-xyz".', 'DELETE /drive/v3/files/1AbC-xyz'],
  [
    'google_slides',
    'presentations.pages.get',
    'page_object_id p1 of https://docs.google.com/presentation/d/1AbC/edit',
    'GET /slides/v1/presentations/1AbC/pages/p1',
  ],
  ['google_calendar', 'events.get', 'Read it', 'GET /calendar/v3/calendars/primary/events/target', 'target'],
  [
    'google_calendar',
    'events.list',
    'timeMin: 2020-01-01, timeMax: 2020-01-01',
    `timeMax=${new Date('2020-01-02T00:00').toISOString()}&timeMin=${new Date('2020-01-01T00:00').toISOString()}`,
  ],
  [
    'google_calendar',
    'events.list',
    'timeMin: 2020-01-01T00:00:00Z',
    'events?orderBy=startTime&singleEvents=true&timeMin=2020-01-01T00:00:00Z',
  ],
  [
    'google_calendar',
    'events.list',
    'timeMax: 2999-01-01',
    'events?orderBy=startTime&singleEvents=true&timeMax=2999-01-02T08:00:00.000Z&timeMin=20',
  ],
  [
    'google_drive',
    'files.list',
    "q: modifiedTime > '2026-12-29' and createdTime <= '2026-12-30'",
    "q=(modifiedTime > '2026-12-29T08:00:00.000Z' and createdTime < '2026-12-31T08:00:00.000Z') and trashed=false",
  ],
  [
    'microsoft_365',
    'me.messages.list',
    '$filter: receivedDateTime ge 2026-12-29 and receivedDateTime lt 2026-12-29T12:00:00Z',
    '$filter=receivedDateTime ge 2026-12-29T08:00:00.000Z and receivedDateTime lt 2026-12-29T12:00:00Z',
  ],
  [
    'microsoft_365',
    'me.messages.list',
    '$search: subject:"Offer 299"',
    'GET /v1.0/me/messages?$top=20&$search="subject:\\"Offer 299\\""',
  ],
  ['google_meet', 'conferenceRecords.get', 'name: conferenceRecords/a b', 'GET /meet/v2/conferenceRecords/a'],
  [
    'microsoft_365',
    'me.events.list',
    "$filter: start/dateTime ge '2026-03-04T00:00Z' and end/dateTime le '2026-03-05T00:00Z' and isAllDay eq false",
    'GET /v1.0/me/calendarView?startDateTime=2026-03-04T00:00Z&endDateTime=2026-03-05T00:00Z&$top=20&$filter=isAllDay eq false&$orderby=start/dateTime',
  ],
  ...(['lt', 'le'] as const).map(
    (than, day) =>
      [
        'microsoft_365',
        'me.events.list',
        `$filter: start/dateTime ge '2026-03-04' and start/dateTime ${than} '2026-03-05'`,
        `GET /v1.0/me/calendarView?startDateTime=2026-03-04T08:00:00.000Z&endDateTime=2026-03-0${5 + day}T08:00:00.000Z&$top=20&$orderby=start/dateTime`,
      ] as [string, string, string, string],
  ),
  ['microsoft_365', 'me.messages.list', '', 'GET /v1.0/me/messages?$top=20'],
  ['microsoft_365', 'me.messages.get', `Read the paid invoice ${ID}`, `GET /v1.0/me/messages/${ID}`],
  [
    'microsoft_365',
    'me.messages.list',
    '$search: Lamps 2026',
    'GET /v1.0/me/messages?$top=20&$search="Lamps 2026"',
  ],
  [
    'microsoft_365',
    'me.messages.list',
    `$filter: "startsWith(subject,'A b')"`,
    "GET /v1.0/me/messages?$top=20&$filter=receivedDateTime ge 1900-01-01T00:00:00Z and (startsWith(subject,'A b'))&$orderby=receivedDateTime desc",
  ],
])('%s %s, told “%s”, asks for %s', async (service, id, instruction, wanted, target) => {
  // `target` is undefined in all rows but one. There, “Read it” names no event, and the target
  // supplies the id in the path.
  const found = await capability(service, id)
  const answer = await executeCapability(found, inputFor(found, instruction, target), 'token')
  // Only a part has to match, so a row may begin in the middle of a query. It also allows for a
  // `timeMin` that the words don't give: the row with the year 2999 checks just its first digits.
  expect(answer).toMatchObject({ asked: expect.stringContaining(wanted) })
})

test('without times, the coming events are meant', async () => {
  const list = await capability('google_calendar', 'events.list')
  // Nothing is sent here; the address is taken from the built request.
  const { searchParams } = new URL(requestWith(list, inputFor(list, '')).address)
  // `toEqual` also rules out further parameters, such as a `timeMax`. The exact `timeMin` can't be
  // known beforehand, so only its form is checked.
  expect(Object.fromEntries(searchParams)).toEqual({
    orderBy: 'startTime',
    singleEvents: 'true',
    timeMin: expect.stringMatching(/Z$/),
  })
})

/**
 * The two are written differently on purpose of the tests below: a time that was given with its
 * offset is kept as written, without milliseconds, while a computed one has them.
 */
const START = { dateTime: '2026-03-04T09:00:00Z', timeZone: 'UTC' }
const END = { dateTime: '2026-03-04T10:00:00.000Z', timeZone: 'UTC' }

// The first row gives no end, and the event gets one an hour after its start: 09:00 leads to
// 10:00:00.000Z. The comma in “A, b” stays part of the text. In the last row, `addParents` belongs
// in the query, so the body is empty.
test.each<[string, string, string, object]>([
  [
    'google_calendar',
    'events.insert',
    'called “Ann’s day” start: 2026-03-04T09:00:00Z',
    { summary: 'Ann’s day', start: START, end: END },
  ],
  [
    'microsoft_365',
    'me.events.create',
    'Event start: 2026-03-04T09:00:00Z end: 2026-03-04T10:00:00.000Z',
    { start: START, end: END },
  ],
  [
    'google_slides',
    'presentations.batchUpdate/insertText',
    `${ID} text: A, b`,
    { requests: [{ insertText: { text: 'A, b' } }] },
  ],
  ['google_drive', 'files.update', `${ID} addParents: x`, {}],
])('%s %s, told “%s”, sends it in the service’s own form', async (service, id, instruction, body) => {
  expect(await bodyOf(service, id, instruction)).toEqual(body)
})

test('a time without an offset is one on the user’s clock', async () => {
  // `new Date` reads a date with a time but no offset as local time, so 09:00 becomes 17:00 UTC in
  // the zone set above.
  const time = (written: string) => ({ dateTime: new Date(written).toISOString(), timeZone: 'UTC' })
  // One time is written with a blank and the other with a “T”; both have to be understood.
  expect(
    await bodyOf('microsoft_365', 'me.events.create', 'start: 2026-03-04 09:00, end: 2026-03-04T09:30'),
  ).toEqual({
    start: time('2026-03-04T09:00'),
    end: time('2026-03-04T09:30'),
  })
})

test.each([
  ['<p>Hello</p>', 'HTML'],
  ['Hello\n\nBob, 1 < 2', 'Text'],
])('the text of a mail, such as %j, goes out as %s', async (content, contentType) => {
  // The type says HTML in both rows, so the second shows that the content decides. Its “<” alone
  // doesn't make it HTML.
  const message = { subject: 'Hi', body: { contentType: 'HTML', content }, toRecipients: [] }
  const send = await capability('microsoft_365', 'me.sendMail')
  // Apart from the type, the message has to arrive unchanged, including its line breaks and the
  // empty list.
  expect(requestWith(send, { message }).body).toEqual({
    message: { ...message, body: { contentType, content } },
  })
})

test('values that are settled already take the place of words', async () => {
  const create = await capability('google_calendar', 'events.insert')
  // The summary contradicts the word “Dinner” in the instruction, and the calendar is another than
  // the default `primary`.
  const input = { calendarId: 'team@x.org', summary: 'Lunch', start: START, end: END, other: 1 }
  // This address isn't decoded as in the echo, so the “@” in the path appears as “%40”.
  expect(requestWith(create, inputFor(create, 'called Dinner', undefined, input))).toMatchObject({
    address: expect.stringContaining('/calendars/team%40x.org/events'),
    body: { summary: 'Lunch', start: START, end: END },
  })
})

// “paid” ends in “id” but names none. A name such as “../../users” would lead to another path, so
// it counts as missing. “04.03.2026” could be in March or April and isn't guessed at. The last row
// has an id but no change to make.
test.each([
  [
    'google_drive',
    'files.delete',
    'Delete what I paid for',
    'Missing required path parameters: fileId. Include them in the instruction.',
  ],
  ['google_meet', 'conferenceRecords.get', 'name: ../../users', /^Missing required path parameters: name/],
  ['google_calendar', 'events.insert', 'start: 2026-13-45T99:00Z', /^“2026-13-45T99:00Z” is no time/],
  ['google_calendar', 'events.list', 'timeMin: 04.03.2026', /^“04.03.2026” is no time/],
  ['microsoft_365', 'me.events.create', 'Lunch with Ann', /^Missing required fields: start/],
  ['microsoft_365', 'me.sendMail', 'Write to ann@x.org', /^Missing required fields: message/],
  ['microsoft_365', 'me.messages.update', ID, /^Missing required fields: what to change/],
])('%s %s, told “%s”, sends nothing', async (service, id, instruction, error) => {
  // Found outside the function below, so that an unknown capability can't pass for the expected
  // refusal.
  const found = await capability(service, id)
  // Both steps are inside, since either may be the one that throws.
  expect(() => requestWith(found, inputFor(found, instruction))).toThrow(error)
})

// The answers are functions, so each is made only when the server takes it. The web page comes
// with status 200 and, as a `Response` made from a string, with the type text/plain, so neither
// gives it away.
test.each<[string, () => Response, string]>([
  ['refuses', () => refusal(404, 'File not found: x.'), 'files.list failed: File not found: x'],
  ['refuses the token', () => refusal(401, 'Invalid Credentials'), 'Renew the connection under Settings'],
  ['has a fault', () => new Response('<html>', { status: 500 }), 'HTTP 500. Try again later.'],
  ['sends a web page', () => new Response('<!doctype html><p>Pay here'), 'Drive answered with a web page'],
])('a service that %s is a failure', async (_, answer, sentence) => {
  const list = await capability('google_drive', 'files.list')
  // Queued only after the capability was found. Otherwise, the reading of the description could
  // take this answer.
  next.push(answer)
  await expect(executeCapability(list, {}, 'token')).rejects.toThrow(sentence)
})

test('a service may have nothing to say', async () => {
  const remove = await capability('google_drive', 'files.delete')
  // A `Response` with status 204 must have a null body. The result is then an empty string, not a
  // failure to parse JSON.
  next.push(() => new Response(null, { status: 204 }))
  expect(await executeCapability(remove, { fileId: 'x' }, 'token')).toBe('')
})

test('each service lists its actions, and how safe they are', async () => {
  // Keeps the order of the list, which the comparisons below check, too.
  const names = async (service: string) => (await listRestActions(service)).map(({ name }) => name)
  expect(await names('gmail')).toEqual([
    'search_threads',
    'get_thread',
    'list_labels',
    'label_thread',
    'unlabel_thread',
    'create_draft',
  ])
  expect(await names('google_slides')).toEqual([
    'presentations.batchUpdate',
    'presentations.batchUpdate/createSlide',
    'presentations.batchUpdate/deleteObject',
    'presentations.batchUpdate/insertText',
    'presentations.batchUpdate/replaceAllText',
    'presentations.get',
    'presentations.pages.get',
  ])
  const microsoft = await listRestActions('microsoft_365')
  expect(microsoft.filter(({ safety }) => safety === 'read_only')).toHaveLength(6)
  // The count and both ends fix the extent and order of the list without naming all 13.
  expect([microsoft.length, microsoft[0]?.name, microsoft.at(-1)?.name]).toEqual([
    13,
    'me.messages.list',
    'me.get',
  ])
  // A service without such actions gives an empty list, not an error.
  expect(await names('github')).toEqual([])
  // The id exists, but at `microsoft_365`: ids count only within their service.
  expect(await findCapability('google_drive', 'me.get')).toBeUndefined()
})

test('of a long description, models are told what small ones can hold', async () => {
  const { bodySchema } = await capability('google_calendar', 'events.patch')
  // The fallback lets a missing schema fail at the comparison below instead of throwing here.
  const { created, status } = bodySchema?.properties ?? {}
  const values = ['confirmed', 'tentative']
  // `created` is left out altogether, and `status` is reduced to its type, a short description and
  // its values.
  expect([created, status]).toEqual([
    undefined,
    { type: 'string', description: 'Status of the event', enum: values },
  ])
})

test('a filter that only names its fields can be anything', () => {
  const description =
    'Optional. User specified filtering condition. The following are the filterable fields: * `space.name` * `start_time` For example, consider the following filters: * `space.name = "spaces/NAME"` * `end_time IS NULL`'
  // The items in backquotes look like a list of values, but they are names of fields and examples.
  // As an `enum`, they would forbid every real filter.
  expect(brief({ description })).not.toHaveProperty('enum')
  const role =
    'The role. Supported values include: * `writer` * `reader` For more information, see [Roles](x).'
  // Here the text does announce values, and the list has to end before “For more information”.
  expect(brief({ description: role })).toMatchObject({ enum: ['writer', 'reader'] })
})

test('a description is read once, and again only after it couldn’t be', async () => {
  // No test above uses `google_docs`, so its description hasn't been read yet.
  asked.length = 0
  // The status is 200, so only the body tells of the failure.
  next.push(() => Response.json({ error: { code: 503 } }))
  await expect(listRestActions('google_docs')).rejects.toThrow('Try again later')
  // Two calls at once have to share one request.
  await Promise.all([listRestActions('google_docs'), listRestActions('google_docs')])
  await listRestActions('google_docs')
  // One request failed and one succeeded. The simultaneous and the later call added none.
  expect(asked).toHaveLength(2)
})
