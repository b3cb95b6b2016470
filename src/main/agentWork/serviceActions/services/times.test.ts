import { expect, test } from 'vitest'
import { onOwnClock, withTimes } from './times.ts'

const utc = (dateTime: string) => ({ dateTime, timeZone: 'UTC' })
const inBerlin = (dateTime: string) => ({ dateTime, timeZone: 'Europe/Berlin' })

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
  ['another title changes no time', { summary: 'Lunch' }, undefined, { summary: 'Lunch' }],
])('%s', (_what, input, own, wanted) => {
  expect(withTimes(input, own)).toEqual(wanted)
})

/** Microsoft's time for what hasn't happened. */
const NEVER = '0001-01-01T00:00:00Z'

test('times are told as the user’s own clock shows them, and whole days stay what they are', () => {
  const nine = new Date(2026, 2, 4, 9).toISOString()
  const greenwich = utc(nine.replace('Z', '0000'))
  const day = { isAllDay: true, start: utc('2026-03-04T00:00:00.0000000') }
  expect(onOwnClock({ value: [{ start: greenwich, received: nine, read: NEVER }, day] })).toEqual({
    value: [
      { start: { dateTime: '2026-03-04T09:00' }, received: '2026-03-04T09:00' },
      { isAllDay: true, start: { date: '2026-03-04' } },
    ],
  })
})

test('what is no time is refused before anybody is asked', () => {
  expect(() => withTimes({ start: inBerlin('on Friday') })).toThrow('“on Friday” is no time')
})
