/*
 * Checks how a day's log is split into events and how a meeting's length is worded.
 */
import { expect, test } from 'vitest'
import { rowsOf } from './activity/rows.ts'
import { durationOf } from './workspace/Meetings.tsx'

test('a day’s log holds events, the newest first, and other lines', () => {
  const log = '[09:41:07] TASK_STARTED | task=1 agent=Ada\n\n[9:42:00 AM] QUIT\r\nno event\n[10:00] \n'
  expect(rowsOf('2026-07-22', log)).toEqual([
    { id: '2026-07-22 2', date: '2026-07-22', time: '9:42:00 AM', event: 'QUIT', detail: '' },
    {
      id: '2026-07-22 0',
      date: '2026-07-22',
      time: '09:41:07',
      event: 'TASK_STARTED',
      detail: 'task=1 agent=Ada',
    },
  ])
})

// Lengths are rounded to the nearest minute: 59 minutes and 40 seconds become 60, thus '1h 0m'.
test.each([
  ['09:00:00', '09:00:20', '0m'],
  ['09:00:00', '09:59:40', '1h 0m'],
  ['09:00:00', '11:05:00', '2h 5m'],
  ['09:00:00', '08:00:00', '—'],
  ['soon', '09:00:00', '—'],
])('a meeting from %s to %s lasts %s', (start, end, duration) => {
  const on = (time: string) => `2026-07-22T${time}Z`
  expect(durationOf({ startedAt: on(start), endedAt: on(end) })).toBe(duration)
})
