/*
 * Checks how a change to a calendar event is prepared and then carried out, with the same cases
 * for Google Calendar and for Microsoft 365. A case stores an event, lets the service's change
 * operation prepare what a model might write, runs the prepared input and reads the event back.
 * The whole event is compared, so a change that takes along a room, a guest or an hour fails as
 * well. Cases that expect an error end at the preparation.
 */
import { google, microsoft } from '../../../../../test/outside.ts'
import '../../../frame/storage/testing.ts'

import { beforeAll, describe, expect, test } from 'vitest'
import { loadService } from './index.ts'
import { withReadableTimes } from './times.ts'

// Times without an offset are read in the zone of the process, so the expected hours hold only
// with this one set. Vitest calls the returned function once the tests are done.
beforeAll(() => {
  const { TZ } = process.env
  process.env.TZ = 'Europe/Berlin'
  return () => {
    process.env.TZ = TZ
  }
})

const ID = 'AAMkAGI2TG93AAA00001'
/**
 * Start and end of each event in local time. Without a “T” they are whole days, and the end is the
 * day after the last: the holiday covers the 13th and the 14th.
 */
const TIMES = {
  meeting: ['2027-01-13T09:00', '2027-01-13T10:00'],
  party: ['2027-01-13T20:00', '2027-01-14T00:00'],
  night: ['2027-01-13T22:00', '2027-01-14T06:00'],
  fair: ['2027-01-13T09:00', '2027-01-15T18:00'],
  holiday: ['2027-01-13', '2027-01-15'],
} as const

type Fields = Readonly<Record<string, unknown>>

/** Each service, with an event as it is stored there, and how it is changed. */
const SERVICES = {
  google_calendar: {
    change: 'events.patch',
    id: 'eventId',
    title: 'summary',
    guest: { email: 'bob@x.org' },
    location: 'Room 1',
    // The offset is written out, and is Berlin's in winter. An event in summer would be stored an
    // hour off.
    timeOf: (time: string) =>
      time.includes('T') ? { dateTime: `${time}:00+01:00`, timeZone: 'Europe/Berlin' } : { date: time },
    put: (event: object) => void google.events.set(ID, { ...event }),
    get: () => google.events.get(ID),
    token: () => google.issue(['https://www.googleapis.com/auth/calendar']),
  },
  microsoft_365: {
    change: 'me.events.update',
    id: 'id',
    title: 'subject',
    guest: { emailAddress: { address: 'bob@x.org' } },
    location: { displayName: 'Room 1', locationType: 'default' },
    // An hour is turned into UTC and loses its “Z”, as the zone stands beside it: 09:00 becomes
    // 08:00:00.000. A whole day stays at midnight, since converting it would move it to 23:00 of
    // the day before.
    timeOf: (time: string) => ({
      dateTime: time.includes('T') ? new Date(time).toISOString().slice(0, -1) : `${time}T00:00:00.0000000`,
      timeZone: 'UTC',
    }),
    // Takes the place of the first entry, which is the one that `get` reads, so no event of an
    // earlier case is left there.
    put: (event: object) => void microsoft.calendar.splice(0, 1, { id: ID, ...event } as never),
    get: () => microsoft.calendar[0],
    token: () => microsoft.issue([]),
  },
}

/** What a model passes along: all that it has read, or the end as the service gives it. */
type Passed = 'all' | 'end'

describe.each(Object.entries(SERVICES))('in %s', (platform, service) => {
  const { change, id, title, guest, location, timeOf, put, get, token } = service

  // The name, the stored event, what the model writes, what is then different, and what it passes
  // along of what it has read. `title` stands for the service's own field. A pattern in place of
  // the differences is the error that the preparation must fail with.
  test.each<[string, keyof typeof TIMES, Fields, Fields | RegExp, Passed?]>([
    [
      'loses its room as it moves',
      'meeting',
      { start: '2027-01-13T11:00', location: '' },
      { start: '2027-01-13T11:00', end: '2027-01-13T12:00', room: '' },
    ],
    [
      'does so where the rest is passed along',
      'meeting',
      { start: '2027-01-13T11:00', location: '' },
      { start: '2027-01-13T11:00', end: '2027-01-13T12:00', room: '' },
      'all',
    ],
    [
      'keeps its room where more is blank',
      'meeting',
      { title: 'Daily', location: '', attendees: [{ email: '', optional: false }] },
      { title: 'Daily' },
    ],
    [
      'keeps its room where its title is named beside that',
      'meeting',
      { title: 'Standup', start: '2027-01-13T11:00', location: '' },
      { start: '2027-01-13T11:00', end: '2027-01-13T12:00' },
    ],
    [
      'isn’t told as changed where only its title is named',
      'meeting',
      { title: 'Standup', location: '', start: '', end: '' },
      /what to change/,
    ],
    [
      'loses its room, and not its hour, where its day is named',
      'meeting',
      { title: 'Standup', start: { date: '2027-01-13' }, location: '' },
      { room: '' },
    ],
    [
      'keeps its room as it becomes a whole day, where more is blank',
      'party',
      { start: '2027-01-13', end: '2027-01-14', location: '', attendees: [] },
      { start: '2027-01-13', end: '2027-01-14' },
    ],
    [
      'loses its room where whole days are denied by habit',
      'holiday',
      { title: 'Standup', isAllDay: false, location: '' },
      { room: '' },
    ],
    [
      'keeps its hour where its day is named beside a title',
      'meeting',
      { title: 'Daily', start: '2027-01-13' },
      { title: 'Daily' },
    ],
    [
      'becomes whole days by the day after the last',
      'fair',
      { start: '2027-01-13', end: '2027-01-16' },
      { start: '2027-01-13', end: '2027-01-16' },
    ],
    [
      'moves by its first and last day',
      'fair',
      { start: '2027-01-20', end: '2027-01-22' },
      { start: '2027-01-20T09:00', end: '2027-01-22T18:00' },
    ],
    [
      'moves by its days, though it ends at midnight',
      'party',
      { start: '2027-01-15', end: '2027-01-16' },
      { start: '2027-01-15T20:00', end: '2027-01-16T00:00' },
    ],
    [
      'moves by the day, with its old end',
      'night',
      { start: '2027-01-14' },
      { start: '2027-01-14T22:00', end: '2027-01-15T06:00' },
      'end',
    ],
    [
      'moves with its old end',
      'holiday',
      { start: '2027-01-20' },
      { start: '2027-01-20', end: '2027-01-22' },
      'end',
    ],
    [
      'gets an hour, with its old end',
      'holiday',
      { start: '2027-01-13T15:00' },
      { start: '2027-01-13T15:00', end: '2027-01-13T16:00' },
      'end',
    ],
  ])('an event %s', async (_, kind, { title: called, ...given }, expected, passed) => {
    const [start, end] = TIMES[kind]
    // Microsoft marks whole days by a field of their own, Google by `date` in place of `dateTime`.
    const event = {
      [title]: 'Standup',
      location,
      attendees: [guest],
      ...(platform === 'microsoft_365' && { isAllDay: !start.includes('T') }),
      start: timeOf(start),
      end: timeOf(end),
    }
    put(event)
    const { operations } = await loadService(platform)
    const operation = operations.find(({ name }) => name === change)
    const read =
      passed === 'all' ? (withReadableTimes(event) as Fields) : passed === 'end' ? { end: event.end } : {}
    // What the case gives wins over what was read, and the id over both. The title is set only
    // where the case has one, as undefined would hide the one that was read.
    const written = { ...read, ...given, ...(called !== undefined && { [title]: called }), [id]: ID }
    const prepared = operation?.prepare?.(token(), written)
    // Returned so that the test waits for it, and so that nothing is run after a refusal.
    if (expected instanceof RegExp) return expect(prepared).rejects.toThrow(expected)
    const { attendees, ...input } = (await prepared)?.input ?? {}
    await operation?.run(token(), input, false)
    // biome-ignore lint/suspicious/noExplicitAny: each service has fields of its own
    const now = withReadableTimes(get()) as any
    const [from, to] = [now.start, now.end].map(({ date, dateTime }) => date ?? dateTime)
    // Google's room is a plain text, which has no `displayName`, and Microsoft's an object. What
    // the case doesn't expect to differ must be as it was stored: with only `room: ''`, the
    // meeting still has to last from 09:00 to 10:00.
    expect({
      title: now[title],
      room: now.location.displayName ?? now.location,
      guests: now.attendees,
      start: from,
      end: to,
    }).toEqual({ title: 'Standup', room: 'Room 1', guests: [guest], start, end, ...expected })
  })
})
