import { google, microsoft } from '../../../../../test/outside.ts'
import '../../../frame/storage/testing.ts'

import { db } from '../../../frame/storage/index.ts'
import { setMainWindow } from '../../../frame/window/index.ts'
import { registerConnectionHandlers } from '../../../services/connections/index.ts'
import { sendMorningBrief } from '../brief.ts'
import { inferMeetingMode, peopleIn } from './events.ts'
import { listCalendarMeetings } from './index.ts'
import { findMeetingUrlIn } from './links.ts'

process.env.TZ = 'Asia/Kolkata'

import { beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../../test/request.ts'
import { CLIENT } from '../../../../../test/services/accounts.ts'

registerConnectionHandlers()

async function connect(platformId: string, accessToken: string, grantedScopes?: string): Promise<void> {
  const account = {
    workspaceId: 'ws-default',
    platformId,
    platformName: platformId,
    platformIcon: '',
    category: 'productivity',
    authType: 'oauth2',
    alias: platformId,
  } as const
  const expiresAt = new Date(Date.now() + 3_600_000).toISOString()
  const secrets = { accessToken, expiresAt, clientId: CLIENT.id, ...(grantedScopes && { grantedScopes }) }
  expect(await request('platform:add', account, '', secrets)).toMatchObject({ success: true })
}
const toGoogle = (...scopes: string[]) => connect('google_workspace', google.issue(scopes), scopes.join(' '))
const toMicrosoft = () => connect('microsoft_365', microsoft.issue(['Calendars.Read']))

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-03-04T08:00:00+05:30') })
  db.exec('DELETE FROM platform_credentials')
  google.events.clear()
  microsoft.calendar.length = 0
})

/** The meetings that are found, each as its time here and its title. */
async function read(range?: Parameters<typeof listCalendarMeetings>[1]): Promise<readonly string[]> {
  const answer = await listCalendarMeetings('ws-default', range)
  if (!answer.ok) return [answer.error]
  return answer.meetings.map(
    ({ startsAt, title }) => `${new Date(startsAt).toString().slice(8, 21)} ${title}`,
  )
}

test('Google’s meetings of a day stand at their time here, without what takes no place', async () => {
  await toGoogle('calendar')
  const at = (start: string, end: string) => ({ start: { dateTime: start }, end: { dateTime: end } })
  const late = at('2026-03-04T18:00:00Z', '2026-03-04T18:15:00Z')
  const self = { self: true, responseStatus: 'declined' }
  for (const event of [
    { summary: 'Late call', ...late },
    { summary: 'Holiday', start: { date: '2026-03-04' }, end: { date: '2026-03-05' } },
    { summary: 'Early', ...at('2026-03-03T19:00:00Z', '2026-03-03T20:00:00Z') },
    { summary: 'Yesterday', ...at('2026-03-03T17:00:00Z', '2026-03-03T18:30:00Z') },
    { summary: 'Cancelled', status: 'cancelled', ...late },
    { summary: 'Declined', attendees: [{ responseStatus: 'accepted' }, self], ...late },
    { summary: 'Birthday', eventType: 'birthday', ...late },
    {
      summary: 'Flight to Oslo',
      eventType: 'fromGmail',
      ...at('2026-03-04T01:30:00Z', '2026-03-04T03:00:00Z'),
    },
  ]) {
    google.events.set(event.summary, event)
  }
  expect(await read()).toEqual([
    '04 2026 00:00 Holiday',
    '04 2026 00:30 Early',
    '04 2026 07:00 Flight to Oslo',
    '04 2026 23:30 Late call',
  ])
  expect(await read({ from: '2026-03-03', to: undefined })).toEqual(['03 2026 22:30 Yesterday'])
})

test('Microsoft’s are read to the last page, in their order, with whole days on their own day', async () => {
  await toGoogle('drive')
  await toMicrosoft()
  const time = (dateTime: string) => ({ dateTime: `${dateTime}:00.0000000`, timeZone: 'UTC' })
  const day = (date: string, next: string) => ({
    isAllDay: true,
    start: time(`${date}T00:00`),
    end: time(`${next}T00:00`),
  })
  microsoft.calendar.push(
    { id: 'a', subject: 'Fair', ...day('2026-03-04', '2026-03-05') } as never,
    { id: 'b', subject: 'Day before', ...day('2026-03-03', '2026-03-04') } as never,
  )
  for (let count = 0; count < 1100; count++) {
    const minute = String(count % 60).padStart(2, '0')
    const event = { id: `c${count}`, start: time(`2026-03-04T03:${minute}`), end: time('2026-03-04T05:00') }
    microsoft.calendar.push(event)
  }
  const meetings = await read()
  expect(meetings).toHaveLength(1101)
  expect([meetings[0], meetings[1]]).toEqual(['04 2026 00:00 Fair', '04 2026 08:30 (untitled)'])
})

test('all calendars are read, a meeting in several stands there once, and what can’t be read is named', async () => {
  await toGoogle('calendar')
  await toMicrosoft()
  const at = (start: string, end: string) => ({
    start: { dateTime: `2026-03-04T${start}:00Z`, timeZone: 'UTC' },
    end: { dateTime: `2026-03-04T${end}:00Z`, timeZone: 'UTC' },
  })
  const call = { location: 'https://acme.zoom.us/j/1' }
  google.events.set('g1', { summary: 'Planning', ...at('05:00', '06:00') })
  google.events.set('g2', { summary: 'Invited', iCalUID: 'uid-1', ...at('07:00', '08:00') })
  google.events.set('g3', { summary: 'Lunch', ...at('08:00', '09:00') })
  google.events.set('g4', { summary: 'Lunch', ...at('08:00', '09:00') })
  microsoft.calendar.push(
    { id: 'm1', subject: 'planning', ...call, ...at('05:00', '06:00') } as never,
    { id: 'm2', subject: 'Changed here', iCalUId: 'uid-1', ...at('07:00', '08:00') } as never,
    { id: 'm3', subject: 'Board meeting', ...at('08:00', '09:00') } as never,
    { id: 'm4', subject: 'Planning', ...at('09:00', '10:00') } as never,
  )
  const answer = await listCalendarMeetings('ws-default')
  const once = ['g1 virtual', 'g2 in-person', 'g3 in-person', 'g4 in-person', 'm3 in-person', 'm4 in-person']
  expect(answer).toMatchObject({ ok: true, unread: [] })
  expect(answer.ok && answer.meetings.map(({ eventId, mode }) => `${eventId} ${mode}`)).toEqual(once)

  google.withdraw()
  // The second time, the application already knows that the connection has to be renewed.
  for (let time = 0; time < 2; time++) {
    expect(await listCalendarMeetings('ws-default')).toMatchObject({
      calendars: ['microsoft_365'],
      meetings: [{ eventId: 'm1' }, { eventId: 'm2' }, { eventId: 'm3' }, { eventId: 'm4' }],
      unread: [expect.stringMatching(/^google_workspace: .*Renew the connection/)],
    })
  }
})

test('what keeps a calendar from being read is said', async () => {
  expect(await read()).toEqual(['NO_CALENDAR_CONNECTION'])
  await toGoogle('calendar')
  for (const [range, refusal] of [
    [{ from: 'next week', to: undefined }, 'BAD_RANGE: Could not read "next week" as a date.'],
    [{ from: '04.03.2026', to: undefined }, 'BAD_RANGE: Could not read "04.03.2026" as a date.'],
    [{ from: '2026-03-02', to: '2026-03-01' }, 'BAD_RANGE: The end of the range is before its start.'],
    [
      { from: '2025-01-01', to: '2026-02-05' },
      'BAD_RANGE: That range covers 401 days; ask for 400 or fewer.',
    ],
  ] as const) {
    expect(await read(range)).toEqual([refusal])
  }
  google.refuse(403, 'Calendar API has not been used in project 123 before or it is disabled')
  expect(await read()).toEqual([
    'HTTP_ERROR_403: Calendar API has not been used in project 123 before or it is disabled',
  ])
  google.withdraw()
  expect(await read()).toEqual([expect.stringMatching(/^HTTP_ERROR_401: .*Renew the connection/)])
})

test('a calendar that can’t be read doesn’t look like a free day', async () => {
  await toGoogle('calendar')
  google.refuse(403, 'The administrator has switched it off')
  const send = vi.fn()
  const isDestroyed = () => false
  setMainWindow({ isDestroyed, webContents: { isDestroyed, send } } as never)
  await sendMorningBrief()
  const text = 'I couldn’t read today’s meetings from your calendar. The administrator has switched it off.'
  expect(send.mock.calls).toEqual([['meeting:brief', { text, meetings: [] }]])
})

test.each([
  ['(https://acme.zoom.us/j/1?pwd=a&amp;b=c).', 'zoom', 'https://acme.zoom.us/j/1?pwd=a&b=c'],
  ['<a href="https://teams.cloud.microsoft/l/1">Join</a>', 'teams', 'https://teams.cloud.microsoft/l/1'],
  ['https://calls.example/1, then HTTPS://meet.google.com/abc', 'meet', 'HTTPS://meet.google.com/abc'],
  ['https://notzoom.us/j/1 https://zoom.us.example/', undefined, undefined],
])('the call in “%s” is found', (text, appId, meetingUrl) => {
  expect(findMeetingUrlIn(text) ?? {}).toEqual(appId ? { appId, meetingUrl } : {})
})

const anna = { email: 'anna@acme.example', displayName: 'Anna Berg' }
const me = { emailAddress: { name: 'Me', address: 'Me@acme.example' } }

test.each([
  [{ organizer: anna, attendees: [{ ...anna }, { email: 'me@acme.example', self: true }] }, ['Anna Berg']],
  [
    { attendees: [{ email: 'bo@acme.example' }, { email: 'r@x', displayName: '4.12', resource: true }] },
    ['bo@acme.example'],
  ],
  [{ organizer: { email: 'unknownorganizer@calendar.google.com' } }, []],
  [{ organizer: me, attendees: [{ emailAddress: { name: 'Bo', address: 'bo@acme.example' } }, me] }, ['Bo']],
  [{ organizer: anna, attendees: [{ ...anna, responseStatus: 'declined' }] }, []],
])('in %j take part: %j', (event, people) => {
  expect(peopleIn(event, 'me@acme.example')).toEqual(people)
})

test('the call that stands as the place is meant, and not the one that Google adds', () => {
  const event = { hangoutLink: 'https://meet.google.com/abc-defg-hij', location: 'https://acme.zoom.us/j/1' }
  expect(inferMeetingMode(event)).toMatchObject({ appId: 'zoom', meetingUrl: event.location })
  expect(inferMeetingMode({ ...event, location: 'Room 4.12' }).appId).toBe('meet')
})
