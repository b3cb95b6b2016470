/*
 * Checks how the times asked for an event are joined with those it already has. A change and the
 * present event go into withCalendarTimes, and the fields to send come out, in Google's form
 * unless a third argument of true asks for Microsoft's. Other tests follow times on their way to
 * the user, through withLocalTimes, inputInUsersWords and labelOfFound, or into the limits of a
 * list, through withLocalDays. What depends on the user's clock runs in several zones, set through
 * process.env.TZ before each test, so expected instants there are computed from local times
 * instead of being written out.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { inputInUsersWords } from '../readable.ts'
import { labelOfFound } from './found.ts'
import { withCalendarTimes, withLocalDays, withLocalTimes } from './times.ts'

const utc = (dateTime: string) => ({ dateTime, timeZone: 'UTC' })
const inBerlin = (dateTime: string) => ({ dateTime, timeZone: 'Europe/Berlin' })

// Each case has a name, the change, the event as it stands and the wanted result. The end of whole
// days is the first day after them: 30 December to 1 January are two days, so a start on 4 March
// needs an end on 6 March.
test.each([
  [
    'a new one lasts an hour',
    { start: inBerlin('2026-03-04T23:30') },
    undefined,
    { start: inBerlin('2026-03-04T23:30:00'), end: inBerlin('2026-03-05T00:30:00.000') },
  ],
  [
    'whole days stay as many',
    { start: { date: '2026-03-04' } },
    { start: { date: '2026-12-30' }, end: { date: '2027-01-01' } },
    { start: { date: '2026-03-04' }, end: { date: '2026-03-06' } },
  ],
  [
    'one that took a whole day gets an hour',
    { start: utc('2026-03-04T09:00:00Z') },
    { start: { date: '2026-03-04' }, end: { date: '2026-03-05' } },
    {
      start: { ...utc('2026-03-04T09:00:00Z'), date: null },
      end: { ...utc('2026-03-04T10:00:00.000Z'), date: null },
    },
  ],
  [
    'one that ends later begins when it did',
    { end: utc('2026-03-04T12:00:00Z') },
    { start: utc('2026-03-04T09:00:00.0000000'), end: utc('2026-03-04T10:00:00.0000000') },
    { end: utc('2026-03-04T12:00:00Z') },
  ],
  [
    'one that goes to another day stays as long, though a model passes its old end along',
    { start: { date: '2026-03-03' }, end: { dateTime: '2026-03-04T10:00Z' } },
    { start: utc('2026-03-04T09:00:00Z'), end: utc('2026-03-04T10:00:00Z') },
    { start: utc('2026-03-03T09:00:00.000Z'), end: utc('2026-03-03T10:00:00.000Z') },
  ],
  [
    'one that begins an hour later can end when it did',
    { start: utc('2026-03-04T10:00:00Z'), end: utc('2026-03-04T11:00:00Z') },
    { start: utc('2026-03-04T09:00:00Z'), end: utc('2026-03-04T11:00:00Z') },
    { start: utc('2026-03-04T10:00:00Z'), end: utc('2026-03-04T11:00:00Z') },
  ],
  [
    'one that begins the evening before can end when it did',
    { start: utc('2026-03-03T22:00:00Z'), end: utc('2026-03-04T10:00:00Z') },
    { start: utc('2026-03-04T09:00:00Z'), end: utc('2026-03-04T10:00:00Z') },
    { start: utc('2026-03-03T22:00:00Z'), end: utc('2026-03-04T10:00:00Z') },
  ],
  [
    'one that begins much earlier on its day can end when it did',
    { start: utc('2026-03-04T08:00:00Z'), end: utc('2026-03-04T22:00:00Z') },
    { start: utc('2026-03-04T12:00:00Z'), end: utc('2026-03-04T22:00:00Z') },
    { start: utc('2026-03-04T08:00:00Z'), end: utc('2026-03-04T22:00:00Z') },
  ],
  ['another title changes no time', { summary: 'Lunch' }, undefined, { summary: 'Lunch' }],
])('%s', (_what, input, own, wanted) => {
  // toEqual passes over undefined but not null, so the cases with “date: null” demand that the old
  // day is cleared explicitly.
  expect(withCalendarTimes(input, own)).toEqual(wanted)
})

/** Microsoft's time for what hasn't happened. */
const NEVER = '0001-01-01T00:00:00Z'

test('times are told as the user’s own clock shows them, and whole days stay what they are', () => {
  // Months count from 0, so this is 4 March, 9:00 on the local clock, in whatever zone the test
  // runs.
  const nine = new Date(2026, 2, 4, 9).toISOString()
  // Turns the ending “.000Z” into “.0000000”: seven digits and no sign for the zone, which then
  // stands only in timeZone.
  const greenwich = utc(nine.replace('Z', '0000'))
  const day = { isAllDay: true, start: utc('2026-03-04T00:00:00.0000000') }
  // The time that stands for never has to vanish. The midnight of the whole day must become a bare
  // date without conversion, or it would be 3 March anywhere west of Greenwich.
  expect(withLocalTimes({ value: [{ start: greenwich, received: nine, read: NEVER }, day] })).toEqual({
    value: [
      { start: { dateTime: '2026-03-04T09:00' }, received: '2026-03-04T09:00' },
      { isAllDay: true, start: { date: '2026-03-04' } },
    ],
  })
})

test('what is no time is refused before anybody is asked', () => {
  for (const start of ['2027-04-31', { dateTime: '2027-04-31T10:00', timeZone: 'Europe/Berlin' }])
    expect(() => withCalendarTimes({ start })).toThrow('There is no 2027-04-31: that month has 30 days.')
  expect(() => withCalendarTimes({ start: inBerlin('on Friday') })).toThrow('“on Friday” is no time')
  // The second has the form of a date, but there is no month 13, so a look at the form alone
  // wouldn't do.
  for (const date of ['tomorrow', '2026-13-01'])
    expect(() => withCalendarTimes({ start: { date: '2026-12-29' }, end: { date } })).toThrow('is no time')
})

const midnight = (date: string) => ({ dateTime: `${date}T00:00:00`, timeZone: 'UTC' })
/** A holiday, as each calendar has it. */
const HOLIDAY = {
  google: { start: { date: '2027-01-04' }, end: { date: '2027-01-05' } },
  microsoft: { isAllDay: true, start: midnight('2027-01-04'), end: midnight('2027-01-05') },
}
const from = (start: string) => ({ start: { dateTime: start } })

// In January, midnight in Greenwich is still the day before in Los Angeles, 1:00 in Berlin and
// 13:00 in Auckland, so a day that is converted by mistake shows up.
describe.each(['America/Los_Angeles', 'Europe/Berlin', 'Pacific/Auckland'])('in %s', zone => {
  beforeEach(() => {
    process.env.TZ = zone
    // Vitest runs a function that beforeEach returns after each test. Without it, the last zone
    // would stay for the tests further down.
    return () => {
      process.env.TZ = 'UTC'
    }
  })

  test.each([
    ['moved', from('2027-01-08'), HOLIDAY, '2027-01-08', '2027-01-09'],
    [
      'begun a day earlier',
      { ...from('2027-01-03'), end: { dateTime: '2027-01-05' } },
      HOLIDAY,
      '2027-01-03',
      '2027-01-05',
    ],
    ['moved to a midnight', from('2027-01-08T00:00:00Z'), HOLIDAY, '2027-01-08', '2027-01-09'],
    ['made', from('2027-01-08'), {}, '2027-01-08', '2027-01-09'],
    [
      'made up to a day',
      { ...from('2027-01-08'), end: { dateTime: '2027-01-12' } },
      {},
      '2027-01-08',
      '2027-01-12',
    ],
    [
      'made for its own day',
      { ...from('2027-01-08'), end: { dateTime: '2027-01-08' } },
      {},
      '2027-01-08',
      '2027-01-09',
    ],
    ['prolonged', { end: { dateTime: '2027-01-07' } }, HOLIDAY, '2027-01-04', '2027-01-07'],
  ])('a holiday that is %s stays one, from the first day to the last', (_, input, own, first, end) => {
    // An event that is only being made has neither form, so both are undefined then.
    const { google, microsoft }: Partial<typeof HOLIDAY> = own
    expect(withCalendarTimes(input, google)).toEqual({ start: { date: first }, end: { date: end } })
    const whole = { isAllDay: true, start: midnight(first), end: midnight(end) }
    expect(withCalendarTimes(input, microsoft, true)).toEqual(whole)
    const shown = inputInUsersWords({ route: 'rest', input: whole } as never).input
    // Users see the last day itself, not the one after it: a millisecond before 2027-01-09 is
    // still 2027-01-08. Both steps count in UTC, so the zone of the test doesn't matter.
    expect(shown).toMatchObject({
      start: first,
      end: new Date(Date.parse(end) - 1).toISOString().slice(0, 10),
    })
  })

  test('the days of a list are the user’s own, also with the sign for Greenwich', () => {
    // A text with an hour but no zone is read as local time.
    const at = (written: string) => new Date(written).toISOString()
    const day = { timeMin: '2027-01-04T00:00:00Z', timeMax: '2027-01-04T23:59:59Z' }
    const own = { timeMin: at('2027-01-04T00:00'), timeMax: at('2027-01-04T23:59:59') }
    expect(withLocalDays(day)).toEqual(own)
    const since = (time: string) => ({ $filter: `isRead eq false and receivedDateTime ge ${time}` })
    expect(withLocalDays(since(day.timeMin))).toEqual(since(own.timeMin))
    // This doesn't span a whole day, so it counts as a real instant and stays. In Los Angeles it
    // is 16:00 to midnight.
    const counted = { timeMin: '2027-01-05T00:00:00Z', timeMax: '2027-01-05T08:00:00Z' }
    expect(withLocalDays(counted)).toEqual(counted)
  })

  test('what a small model says of whole days by habit changes nothing', () => {
    const holiday = HOLIDAY.microsoft
    expect(withCalendarTimes({ subject: 'Trip', isAllDay: false }, holiday, true)).toEqual({
      subject: 'Trip',
    })
    // An hour that is given outweighs the claim that it is a whole day.
    const at = { ...from('2027-01-04T15:00'), isAllDay: true }
    expect(withCalendarTimes(at, holiday, true)).toMatchObject({ isAllDay: false })
  })

  test('a meeting becomes a whole day, the one on which it is', () => {
    // In Los Angeles, 17:00 is already 5 January in UTC, so the day has to come from the local
    // clock.
    const [start, end] = ['T17:00', 'T18:00'].map(hour => utc(new Date(`2027-01-04${hour}`).toISOString()))
    const whole = { isAllDay: true, start: midnight('2027-01-04'), end: midnight('2027-01-05') }
    const day = { dateTime: '2027-01-04' }
    // The wish alone is enough, and old times that are passed along must not hinder it.
    for (const passed of [{}, { start, end }, { start: day, end }])
      expect(withCalendarTimes({ ...passed, isAllDay: true }, { start, end }, true)).toEqual(whole)
  })

  test('a fair of three days becomes three whole days', () => {
    // The fair ends at local midnight, so 7 January is no longer part of it: the days are the 4th,
    // 5th and 6th.
    const [start, end] = ['04T09:00', '07T00:00'].map(at => utc(new Date(`2027-01-${at}`).toISOString()))
    const days = { start: { dateTime: '2027-01-04' }, end: { dateTime: '2027-01-07' }, isAllDay: true }
    const whole = { isAllDay: true, start: midnight('2027-01-04'), end: midnight('2027-01-07') }
    expect(withCalendarTimes(days, { start, end }, true)).toEqual(whole)
  })

  test('a holiday that gets an hour is no whole day any more', () => {
    const hour = { dateTime: new Date('2027-01-04T15:00').toISOString() }
    const at = from('2027-01-04T15:00')
    const { start, end } = withCalendarTimes(at, HOLIDAY.google)
    expect([start, end]).toMatchObject([{ ...hour, date: null }, { date: null }])
    expect(withCalendarTimes(at, HOLIDAY.microsoft, true)).toMatchObject({ isAllDay: false, start: hour })
  })

  // One day in winter and one in summer, since the offset can differ: 17:00 in Berlin is 16:00 in
  // UTC in January, but 15:00 in July.
  test.each(['2027-01-11', '2027-07-12'])('Google repeats a series by its own zone, as on %s', day => {
    const monday = from(`${day}T17:00`)
    const instant = new Date(`${day}T17:00`).toISOString()
    expect(withCalendarTimes(monday).start).toEqual({ dateTime: instant, timeZone: zone })
    expect(withCalendarTimes(from(instant)).start).toEqual({ dateTime: instant, timeZone: zone })
    const own = { start: inBerlin('2027-01-04T09:00:00+01:00'), end: inBerlin('2027-01-04T10:00:00+01:00') }
    // An event that has a zone keeps it, even where the user's is another.
    expect(withCalendarTimes(monday, own)).toMatchObject({
      start: inBerlin(instant),
      end: inBerlin(expect.any(String)),
    })
    expect(withCalendarTimes(monday, {}, true).start).toEqual(utc(instant))
  })

  test('Microsoft repeats a series by the user’s zone once it is moved', () => {
    const [nine, ten] = ['09', '10'].map(hour =>
      utc(new Date(`2027-01-04T${hour}:00`).toISOString().slice(0, -1)),
    )
    const own = { type: 'seriesMaster', start: nine, end: ten }
    // Only the start is given, so the end has to move along for the hour to stay an hour. Unlike
    // the single event above, a series gets the local clock time with its zone, not UTC.
    const moved = withCalendarTimes(from('2027-01-04T10:00'), own, true)
    const at = (hour: string) => ({ dateTime: `2027-01-04T${hour}:00:00`, timeZone: zone })
    expect(moved).toEqual({ start: at('10'), end: at('11') })
    expect(inputInUsersWords({ route: 'rest', input: moved } as never).input).toEqual({
      start: '2027-01-04 10:00',
      end: '2027-01-04 11:00',
    })
  })
})

test('an event that moves into another year than one would think shows that', () => {
  // Only Date is faked, so real timers keep running.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2026-12-29T12:00:00Z') })
  const moved = (date: string) =>
    labelOfFound({ summary: 'Dentist', start: { date: '2026-12-30' } }, { start: { date } })
  // Both labels are made before the real clock returns, and compared after it, so that a failure
  // can't leave the false date behind.
  const told = [moved('2027-01-04'), moved('2026-01-04')]
  vi.useRealTimers()
  // Seen from 29 December 2026, 4 January 2027 is days away and needs no year, while 4 January
  // 2026 is almost a year back and shows it.
  expect(told).toEqual(['Dentist (Wed 30 Dec → Mon 4 Jan)', 'Dentist (Wed 30 Dec → Sun, 4 Jan 2026)'])
})
