/*
 * Checks when scheduled workflows run, from working out a single time up to a whole journey across
 * time zones. Times are computed directly, set through the same requests that the handlers answer,
 * or written into the store as if an earlier session had left them. A fake clock then moves, and
 * checks made by hand or by the scheduler's timer turn due times into runs. The tests share one
 * database, the process's time zone and what the scheduler remembers of its last check. Tests that
 * change the zone or leave a workflow due therefore clean up before they end.
 */
import '../../frame/storage/testing.ts'

import { expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { db } from '../../frame/storage/index.ts'
import { doAlone } from '../../frame/work/index.ts'
import { registerWorkflowHandlers } from './channels.ts'
import {
  computeNextRunAt,
  setWorkflowSchedule,
  skipMissedRuns,
  startDueWorkflows,
  startScheduler,
} from './schedule.ts'
import { listWorkflowRuns } from './store/runs.ts'
import { createWorkflow, getWorkflow, updateWorkflow } from './store/workflows.ts'

// The `workflow:` requests below are answered by the handlers that are registered here, so this
// has to come before the first test.
registerWorkflowHandlers()
// Dates written without an offset are read in this zone. In winter 09:00 here is 08:00 UTC, and in
// summer 07:00 UTC.
process.env.TZ = 'Europe/Berlin'

// The next time is strictly later than the given one: at 09:00:00 sharp, a daily 09:00 is already
// tomorrow's. Weekdays count from 0 for Sunday. Extra spaces, a one-digit hour and whatever
// follows the minutes do no harm. An hour that the clock skips moves on, from 02:30 to 03:30, and
// one that comes twice counts only the first time: after 02:30+02:00 comes the next day, not 02:30
// an hour later.
test.each([
  // Monday, 2 March 2026
  ['daily 09:00', '2026-03-02T08:59:59', '2026-03-02T09:00'],
  ['daily 09:00', '2026-03-02T09:00:00', '2026-03-03T09:00'],
  [' daily  9:05:30 sharp', '2026-03-02T08:00', '2026-03-02T09:05'],
  ['weekly 1 09:00', '2026-03-02T08:00', '2026-03-02T09:00'],
  ['weekly 1 09:00', '2026-03-02T09:00', '2026-03-09T09:00'],
  ['weekly 1 09:00', '2026-03-01T12:00', '2026-03-02T09:00'],
  ['weekly 0 00:00', '2026-02-28T23:59', '2026-03-01T00:00'],
  // The clock skips from 2:00 to 3:00 on 29 March, and goes back from 3:00 to 2:00 on 25 October.
  ['daily 02:30', '2026-03-28T12:00', '2026-03-29T03:30'],
  ['daily 02:30', '2026-03-29T03:30', '2026-03-30T02:30'],
  ['daily 02:30', '2026-10-24T12:00', '2026-10-25T02:30+02:00'],
  ['daily 02:30', '2026-10-25T02:30+02:00', '2026-10-26T02:30'],
])('"%s" after %s is at %s', (schedule, from, next) => {
  expect(computeNextRunAt(schedule, new Date(from))).toEqual(new Date(next))
})

// The word has to be in lower case, the hour at most 23, the minutes two digits up to 59, and the
// weekday a whole number from 0 to 6. An empty text isn't among these, because it clears the
// schedule.
test.each([
  ...['Daily 09:00', 'daily 9', 'daily 24:00', 'daily 09:60', 'daily -1:00', 'daily 09:5x', 'hourly'],
  ...['weekly 7 09:00', 'weekly -1 09:00', 'weekly 1.5 09:00', 'weekly 1'],
])('"%s" is no schedule', async schedule => {
  const { id } = createWorkflow({ name: 'Report' })
  // A bad format comes back as an answer with the text as it was typed, so the request itself
  // doesn't fail.
  expect(await request('workflow:setSchedule', id, schedule)).toEqual({
    ok: false,
    nextRunAt: null,
    error: `Unrecognised schedule format: "${schedule}". Use "daily HH:MM" or "weekly D HH:MM".`,
  })
  // The refused text leaves no trace: the workflow is still started by hand.
  expect(getWorkflow(id)).toMatchObject({ triggerType: 'manual', scheduleCron: null })
})

test('a schedule is set and cleared, and an unknown workflow has none', async () => {
  const { id } = createWorkflow({ name: 'Report' })
  const answer = await request('workflow:setSchedule', id, 'daily 09:00')
  // The answer has the time that was stored, so what the user is shown and what the checks go by
  // are the same.
  expect(answer).toEqual({ ok: true, nextRunAt: getWorkflow(id)?.nextRunAt })
  expect(getWorkflow(id)).toMatchObject({ triggerType: 'scheduled', scheduleCron: 'daily 09:00' })
  // Clearing also turns the trigger back to manual. Otherwise the workflow would count as
  // scheduled without a time, which the next test shows to be a state that can't start.
  expect(await request('workflow:setSchedule', id, '')).toEqual({ ok: true, nextRunAt: null })
  expect(getWorkflow(id)).toMatchObject({ triggerType: 'manual', scheduleCron: null, nextRunAt: null })
  expect(await request('workflow:setSchedule', 'gone', 'daily 09:00')).toMatchObject({ ok: false })
})

test('a workflow that is scheduled without a time has the sign of those that can’t start', async () => {
  const { id } = createWorkflow({ name: 'Report', triggerType: 'scheduled', status: 'draft' })
  // A draft isn't expected to start, so the missing time is reported only once the workflow is
  // promoted.
  expect(await request('workflow:listStopped')).not.toHaveProperty(id)
  await request('workflow:promote', id)
  expect(await request('workflow:listStopped')).toHaveProperty(id, expect.stringContaining('no time'))
  await request('workflow:setSchedule', id, 'daily 09:00')
  expect(await request('workflow:listStopped')).not.toHaveProperty(id)
})

test('after a change of time zone, the next run comes when the clock here shows its hour', () => {
  vi.useFakeTimers()
  // It is 11:00 in Berlin. Of the two stored times, both 09:00 there, one is tomorrow's and the
  // other passed two hours ago.
  vi.setSystemTime('2026-03-02T10:00:00Z')
  const scheduled = { triggerType: 'scheduled', scheduleCron: 'daily 09:00' } as const
  const [ahead = '', missed = ''] = ['2026-03-03T08:00:00.000Z', '2026-03-02T08:00:00.000Z'].map(
    nextRunAt => {
      const { id } = createWorkflow({ name: 'Report' })
      updateWorkflow(id, { ...scheduled, nextRunAt })
      return id
    },
  )
  process.env.TZ = 'Asia/Kathmandu'
  startScheduler()
  process.env.TZ = 'Europe/Berlin'
  // Kathmandu is 5:45 ahead of UTC, so 09:00 there is 03:15 UTC. Only the time still to come is
  // moved. The passed one stays, as its run has yet to be made up for, and moving it would lose
  // that run.
  expect(getWorkflow(ahead)?.nextRunAt).toBe('2026-03-03T03:15:00.000Z')
  expect(getWorkflow(missed)?.nextRunAt).toBe('2026-03-02T08:00:00.000Z')
  // Both would otherwise still be active in the shared database, and come due in later tests.
  for (const id of [ahead, missed]) updateWorkflow(id, { status: 'draft' })
  vi.useRealTimers()
})

test('times that passed while the application was closed make one run, at the first check', () => {
  vi.useFakeTimers()
  vi.setSystemTime('2026-03-05T12:00')
  // At noon on 5 March, 09:00 has passed four times since this was due: on the 2nd, 3rd, 4th and
  // 5th.
  const due = {
    triggerType: 'scheduled',
    scheduleCron: 'daily 09:00',
    nextRunAt: '2026-03-02T08:00:00.000Z',
  } as const
  const [missed, draft, broken] = ['active', 'draft', 'active'].map(
    () => createWorkflow({ name: 'Report' }).id,
  )
  updateWorkflow(missed ?? '', due)
  updateWorkflow(draft ?? '', { ...due, status: 'draft' })
  updateWorkflow(broken ?? '', { ...due, scheduleCron: 'now and then' })
  startScheduler()
  // A start doesn't make up for anything at once. A second before the first minute is over, there
  // is still no run.
  vi.advanceTimersByTime(59_000)
  const runs = () => [missed, draft, broken].map(id => listWorkflowRuns(id ?? '').length)
  expect(runs()).toEqual([0, 0, 0])
  vi.advanceTimersByTime(600_000)
  startDueWorkflows()
  // Four missed times make one run, and the further checks add none. The draft is passed over. The
  // schedule that can't be read still gets the run that was due, but then has no next time, so it
  // doesn't come due again.
  expect(runs()).toEqual([1, 0, 1])
  expect(listWorkflowRuns(missed ?? '')[0]).toMatchObject({ triggeredBy: 'scheduled', status: 'completed' })
  expect(getWorkflow(missed ?? '')?.nextRunAt).toBe(new Date('2026-03-06T09:00').toISOString())
  expect(getWorkflow(broken ?? '')?.nextRunAt).toBeNull()
  vi.useRealTimers()
})

test('a time that comes while nothing can begin makes its run afterwards', async () => {
  const { id } = createWorkflow({ name: 'Report' })
  updateWorkflow(id, { triggerType: 'scheduled', scheduleCron: 'daily 09:00', nextRunAt: '2026-03-02T08:00' })
  // The check falls into work that has to be alone. It must leave the stored time as it is, since
  // a time moved on here would mean a run lost without a word.
  await doAlone('A restore', async () => startDueWorkflows(), true)
  expect(listWorkflowRuns(id)).toEqual([])
  startDueWorkflows()
  // The second check finds the time already moved on, so there is still one run.
  startDueWorkflows()
  expect(listWorkflowRuns(id)).toHaveLength(1)
})

// With the clock just before 09:00 on 6 March, a time in 2028 can't come from this schedule and is
// computed anew. One for 7 March is kept: it is what a run made today leaves behind, and going
// back to the 6th would run the workflow twice.
test.each([
  ['2028-01-10T09:00', '2026-03-06T09:00'],
  // The clock was set back a little after the run.
  ['2026-03-07T09:00', '2026-03-07T09:00'],
])('a next time of %s, written by another clock, becomes %s without a run', (written, next) => {
  vi.useFakeTimers()
  vi.setSystemTime('2026-03-06T08:59:59')
  const { id } = createWorkflow({ name: 'Report' })
  const nextRunAt = new Date(written).toISOString()
  updateWorkflow(id, { triggerType: 'scheduled', scheduleCron: 'daily 09:00', nextRunAt })
  startDueWorkflows()
  expect(getWorkflow(id)?.nextRunAt).toBe(new Date(next).toISOString())
  expect(listWorkflowRuns(id)).toEqual([])
  vi.useRealTimers()
})

// At 15:00, both have a stored 09:00 that has passed. Without `skipMissedRuns` and the promotion
// moving it to tomorrow, the check would take it for a missed run.
test('neither a restored workspace nor a draft that is switched on has a run to make up for', async () => {
  vi.useFakeTimers()
  vi.setSystemTime('2026-03-05T15:00')
  const passed = {
    triggerType: 'scheduled',
    scheduleCron: 'daily 09:00',
    nextRunAt: new Date('2026-03-05T09:00').toISOString(),
  } as const
  const [restored, draft] = ['active', 'draft'].map(status => {
    const { id } = createWorkflow({ name: 'Newsletter' })
    updateWorkflow(id, { ...passed, status: status as 'active' | 'draft' })
    return id
  })
  skipMissedRuns()
  await request('workflow:promote', draft ?? '')
  startDueWorkflows()
  for (const id of [restored, draft]) {
    expect(listWorkflowRuns(id ?? '')).toEqual([])
    expect(getWorkflow(id ?? '')?.nextRunAt).toBe(new Date('2026-03-06T09:00').toISOString())
  }
  vi.useRealTimers()
})

test('after sleep, the network has a minute before a missed run is made', () => {
  vi.useFakeTimers()
  vi.setSystemTime('2026-03-05T08:00')
  const { id } = createWorkflow({ name: 'Report' })
  const nextRunAt = new Date('2026-03-05T09:00').toISOString()
  updateWorkflow(id, { triggerType: 'scheduled', scheduleCron: 'daily 09:00', nextRunAt })
  // Sleep shows only as a gap since an earlier check, so there have to be checks before the clock
  // jumps from 08:00 to 10:00.
  startDueWorkflows()
  startDueWorkflows()
  vi.setSystemTime('2026-03-05T10:00')
  // This check comes after the gap and starts nothing, though 09:00 has passed. The one a minute
  // later does.
  startDueWorkflows()
  expect(listWorkflowRuns(id)).toEqual([])
  vi.setSystemTime('2026-03-05T10:01')
  startDueWorkflows()
  expect(listWorkflowRuns(id)).toHaveLength(1)
  vi.useRealTimers()
})

test('a journey takes the schedules along, and what has run in the morning doesn’t run again that day', () => {
  vi.useFakeTimers()
  vi.setSystemTime('2026-03-05T06:59:00Z')
  // In Berlin, 08:00 is 07:00 UTC. The first workflow isn't due until tomorrow, and the second is
  // due in a minute.
  const [id, sent] = ['2026-03-06T07:00:00.000Z', '2026-03-05T07:00:00.000Z'].map(nextRunAt => {
    const workflow = createWorkflow({ name: 'Report' })
    updateWorkflow(workflow.id, { triggerType: 'scheduled', scheduleCron: 'daily 08:00', nextRunAt })
    return workflow.id
  })
  startDueWorkflows()
  vi.setSystemTime('2026-03-05T07:00:30Z')
  startDueWorkflows()
  expect(listWorkflowRuns(sent ?? '')).toHaveLength(1)
  vi.setSystemTime('2026-03-05T12:00:00Z')
  process.env.TZ = 'America/New_York'
  startDueWorkflows()
  // It is 07:00 in New York, where 08:00 is 13:00 UTC. The workflow without a run today gets
  // today's 08:00, and the one that ran this morning gets tomorrow's.
  expect(getWorkflow(id ?? '')?.nextRunAt).toBe('2026-03-05T13:00:00.000Z')
  expect(getWorkflow(sent ?? '')?.nextRunAt).toBe('2026-03-06T13:00:00.000Z')
  process.env.TZ = 'Europe/Berlin'
  // With the zone set back, one more check lets the scheduler take note of it, so the next test
  // doesn't begin with a change of zone.
  startDueWorkflows()
  vi.useRealTimers()
})

/** What the clock shows at a moment, where the computer is, and whether the application has just been started. */
type Moment = readonly [clock: string, zone?: string, isStart?: 'started']

// Set on Sunday, 1 March 2026, at noon in Berlin. In 2020, an empty battery has set the clock back.
test.each<[what: string, schedule: string, moments: readonly Moment[], runs: readonly string[]]>([
  [
    'on time, also when the clocks have changed',
    'daily 09:00',
    [
      ['2026-03-02T09:00'],
      ['2026-03-28T08:30'],
      ['2026-03-28T09:00'],
      ['2026-03-29T08:58'],
      ['2026-03-29T09:00'],
    ],
    ['2026-03-02T08:01', '2026-03-28T07:31', '2026-03-28T08:01', '2026-03-29T07:00'],
  ],
  [
    'missed while the application was closed',
    'daily 09:00',
    [['2026-03-02T14:00', undefined, 'started'], ['2026-03-02T15:00']],
    ['2026-03-02T13:01'],
  ],
  [
    'once a day, though the clock was years behind after the run',
    'daily 09:00',
    [
      ['2026-03-02T09:00'],
      ['2020-01-01T00:00', undefined, 'started'],
      ['2026-03-02T14:00'],
      ['2026-03-02T15:00', undefined, 'started'],
      ['2026-03-03T09:00'],
    ],
    ['2026-03-02T08:01', '2026-03-03T08:01'],
  ],
  [
    'made up for, though the clock was years behind at each start',
    'daily 09:00',
    [
      ['2026-03-02T09:00'],
      ['2020-01-01T00:00', undefined, 'started'],
      ['2026-03-03T10:00'],
      ['2020-01-01T00:00', undefined, 'started'],
      ['2026-03-04T10:00'],
    ],
    ['2026-03-02T08:01', '2026-03-03T09:01', '2026-03-04T09:01'],
  ],
  [
    'once a week, though the clock was years behind',
    'weekly 1 09:00',
    [
      ['2026-03-02T09:00'],
      ['2020-01-01T00:00', undefined, 'started'],
      ['2026-03-04T14:00'],
      ['2026-03-09T09:00'],
    ],
    ['2026-03-02T08:01', '2026-03-09T08:01'],
  ],
  [
    'at its hour, though the clock was years ahead at the last run',
    'daily 09:00',
    [
      ['2028-03-01T09:00', undefined, 'started'],
      ['2026-03-02T08:00'],
      ['2026-03-02T09:00'],
      ['2026-03-03T09:00'],
    ],
    ['2026-03-02T08:01', '2026-03-03T08:01', '2028-03-01T08:01'],
  ],
  [
    'further east, where its hour is past',
    'weekly 1 09:00',
    [
      ['2026-03-02T10:00', 'Asia/Tokyo'],
      ['2026-03-02T18:00', 'Asia/Tokyo'],
      ['2026-03-09T09:00', 'Asia/Tokyo'],
    ],
    ['2026-03-02T01:01', '2026-03-09T00:01'],
  ],
  [
    'further east, where its hour was past as the application was started',
    'daily 09:00',
    [
      ['2026-03-02T10:00', 'Asia/Tokyo', 'started'],
      ['2026-03-02T18:00', 'Asia/Tokyo'],
    ],
    ['2026-03-02T01:01'],
  ],
  [
    'further east, not for an hour that was past as it was set',
    'daily 07:00',
    [
      ['2026-03-01T22:00', 'Asia/Tokyo'],
      ['2026-03-02T07:00', 'Asia/Tokyo'],
    ],
    ['2026-03-01T22:01'],
  ],
  [
    'on each evening of a journey east',
    'daily 23:00',
    [
      ['2026-03-02T23:00', 'America/New_York'],
      ['2026-03-03T14:00', 'Europe/Berlin'],
      ['2026-03-03T23:00', 'Europe/Berlin'],
    ],
    ['2026-03-03T04:01', '2026-03-03T22:01'],
  ],
  [
    'further west, where its hour comes again',
    'daily 09:00',
    [
      ['2026-03-02T09:00'],
      ['2026-03-02T09:00', 'America/New_York'],
      ['2026-03-03T09:00', 'America/New_York'],
    ],
    ['2026-03-02T08:01', '2026-03-03T14:01'],
  ],
  [
    'further west at its hour alone, though that was past at home as the computer woke up',
    'daily 09:00',
    [
      ['2026-03-02T09:00', 'Asia/Tokyo'],
      ['2026-03-03T07:30'],
      ['2026-03-03T09:00'],
      ['2026-03-04T08:00', 'America/New_York', 'started'],
      ['2026-03-04T09:00', 'America/New_York'],
    ],
    ['2026-03-02T00:01', '2026-03-03T08:01', '2026-03-04T14:01'],
  ],
  [
    'once a week, though beyond the date line its Monday comes again',
    'weekly 1 09:00',
    [
      ['2026-03-02T09:00', 'Asia/Tokyo'],
      ['2026-03-02T08:00', 'America/Los_Angeles'],
      ['2026-03-02T09:00', 'America/Los_Angeles'],
      ['2026-03-09T09:00', 'America/Los_Angeles'],
    ],
    ['2026-03-02T00:01', '2026-03-09T16:01'],
  ],
])('a workflow runs %s', (_, schedule, moments, runs) => {
  vi.useFakeTimers()
  vi.setSystemTime(new Date('2026-03-01T12:00'))
  const { id } = createWorkflow({ name: 'Report' })
  setWorkflowSchedule(id, schedule)
  // This check comes before the first moment, so that there is a time and a zone to compare it
  // with.
  startDueWorkflows()
  for (const [clock, zone = 'Europe/Berlin', isStart] of moments) {
    // The zone has to be set before the clock is read: 10:00 is 01:00 UTC in Tokyo, but 09:00 UTC
    // in Berlin.
    process.env.TZ = zone
    vi.setSystemTime(new Date(clock))
    if (isStart) startScheduler()
    // After sleep, the first check only waits for the network.
    else startDueWorkflows()
    // After a gap, the run comes with the check a minute later, which is why most expected times
    // end in :01. Where the clock shows 08:58 and then 09:00, there is no gap, and the run starts
    // at 09:00 sharp, or 07:00 UTC in summer.
    vi.advanceTimersByTime(60_000)
    startDueWorkflows()
    // A scheduler started at this moment would otherwise go on checking by its timer during the
    // next ones.
    vi.clearAllTimers()
  }
  // The runs are read before the cleaning up below, and cut to the minute in UTC.
  const started = listWorkflowRuns(id).map(({ startedAt }) => startedAt.slice(0, 16))
  process.env.TZ = 'Europe/Berlin'
  startDueWorkflows()
  db.exec('DELETE FROM workflows')
  vi.useRealTimers()
  // Runs are listed by their start, latest first, and not in the order they were made. So the run
  // of 2028 stands last in its row, though it was the first. Comparing after the cleanup keeps a
  // failed row from disturbing the next.
  expect(started.toReversed()).toEqual(runs)
})
