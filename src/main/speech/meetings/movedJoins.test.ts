/*
 * Takes several armed reminders through a series of changes in a test Google calendar and checks
 * which ones followMoved shifts, leaves alone or cancels. It is one long test whose steps build on
 * each other: the reminders, the calendar's events and the collected notices carry over from step
 * to step. The clock is set by hand, and since followMoved reads the calendar at most once in five
 * minutes, a step that needs a new reading must first move the clock on. At the end checkJoins
 * shows what a shifted reminder tells the user.
 */
import { google } from '../../../../test/outside.ts'
import '../../frame/storage/testing.ts'

import { expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import { CLIENT } from '../../../../test/services/accounts.ts'
import { localMinute } from '../../frame/text/index.ts'
import { registerConnectionHandlers } from '../../services/connections/index.ts'
import { armJoin, getArmedJoin, updateArmedJoinStatus } from './armedJoins.ts'
import { checkJoins } from './joins.ts'
import { followMoved } from './movedJoins.ts'

const notices: string[] = []
// The factory is hoisted above the imports, but the array is touched only when a notice is shown,
// and by then it exists.
vi.mock(import('../../frame/notifications/index.ts'), async original => ({
  ...(await original()),
  showNotification: ({ title }) => void notices.push(title),
}))

registerConnectionHandlers()

const at = (time: string) => `2026-03-04T${time}:00.000Z`
const during = (start: string, end: string) => ({
  start: { dateTime: at(start) },
  end: { dateTime: at(end) },
})
/**
 * One word serves as id, event id and title, so the keys of google.events find the reminder, and
 * an event with that word as its summary counts as its namesake.
 */
const arm = (id: string, startsAt: string, endsAt: string) =>
  armJoin({ id, eventId: id, title: id, startsAt: at(startsAt), endsAt: at(endsAt), mode: 'virtual' })

test('a reminder follows its meeting, unless it was wanted before it, and never comes back', async () => {
  // Date alone is faked; real timers go on, so requests can finish without being pushed.
  vi.useFakeTimers({ toFake: ['Date'], now: new Date(at('08:00')) })
  const account = {
    workspaceId: 'ws-default',
    platformId: 'google_workspace',
    platformName: 'Google Workspace',
    platformIcon: '',
    category: 'productivity',
    authType: 'oauth2',
    alias: 'Google Workspace',
  } as const
  const secrets = { accessToken: google.issue(['calendar']), clientId: CLIENT.id, grantedScopes: 'calendar' }
  // Must outlast the jump to the next day further down: 48 hours against 24 hours and 25 minutes.
  const expiresAt = new Date(Date.now() + 48 * 3_600_000).toISOString()
  await request('platform:add', account, '', { ...secrets, expiresAt })

  arm('moved', '15:00', '16:00')
  arm('before', '14:45', '16:00')
  arm('unknown', '15:00', '16:00')
  arm('dismissed', '15:00', '16:00')
  google.events.set('moved', { ...during('13:00', '14:00'), location: 'https://acme.zoom.us/j/1' })
  google.events.set('before', during('15:00', '16:30'))
  google.events.set('dismissed', during('13:00', '14:00'))
  const followed = followMoved()
  // followMoved is still waiting for the calendar here. It lists the armed reminders again after
  // the answer, so this one is neither shifted nor armed anew.
  updateArmedJoinStatus('dismissed', 'cancelled')
  await followed
  expect(['moved', 'before', 'unknown', 'dismissed'].map(getArmedJoin)).toMatchObject([
    { startsAt: at('13:00'), endsAt: at('14:00'), meetingUrl: 'https://acme.zoom.us/j/1', appId: 'zoom' },
    { startsAt: at('14:45'), endsAt: at('16:30') },
    { startsAt: at('15:00') },
    { status: 'cancelled' },
  ])

  // The user has heard of another time, which the calendar doesn't have yet.
  arm('unknown', '11:00', '12:00')
  google.events.set('unknown', during('15:00', '16:00'))
  google.events.set('moved', during('17:00', '18:00'))
  google.events.set('before', during('11:00', '12:00'))
  const starts = () => ['moved', 'before', 'unknown'].map(id => getArmedJoin(id)?.startsAt.slice(11, 16))
  await followMoved()
  // The clock still stands at 08:00, so this call returned before reading anything.
  expect(starts()).toEqual(['13:00', '14:45', '11:00'])
  vi.setSystemTime(at('08:05'))
  await followMoved()
  // “before” was set 15 minutes ahead of its meeting and keeps that lead: 11:00 becomes 10:45.
  expect(starts()).toEqual(['17:00', '10:45', '15:00'])
  arm('unknown', '11:00', '12:00')
  google.events.set('before', during('11:00', '12:30'))
  vi.setSystemTime(at('08:10'))
  await followMoved()
  // The event of “unknown” was already known to be at 15:00 and hasn't moved since, so the user's
  // own 11:00 stays.
  expect(starts()).toEqual(['17:00', '10:45', '11:00'])
  expect(['before', 'unknown'].map(id => getArmedJoin(id)?.endsAt)).toEqual([at('12:30'), at('12:00')])

  // One is deleted; one becomes a series, whose dates have ids of their own.
  google.events.set('before_1', { ...during('11:00', '12:00'), summary: 'before' })
  google.events.delete('before')
  google.events.delete('moved')
  const states = () => ['moved', 'before', 'unknown'].map(id => getArmedJoin(id)?.status)
  vi.setSystemTime(at('08:15'))
  await followMoved()
  // “before” stays armed because “before_1” has its title on the same day; “moved” has no such
  // namesake.
  expect(states()).toEqual(['cancelled', 'armed', 'armed'])
  expect(notices).toEqual(['“moved” is gone from your calendar'])
  // What stood in a calendar that isn't connected any more takes place all the same.
  google.events.delete('unknown')
  const [connection] = await request('platform:list', 'ws-default')
  // Added before the first is removed, so a calendar can still be read, but the answer has no
  // entries for the old one.
  await request('platform:add', { ...account, alias: 'Other' }, '', { ...secrets, expiresAt })
  await request('platform:remove', connection?.id ?? '')
  vi.setSystemTime(at('08:20'))
  await followMoved()
  expect(states()).toEqual(['cancelled', 'armed', 'armed'])

  // What was on earlier days isn't read any more, so nobody knows whether it is gone.
  google.events.set('yesterday', during('15:00', '16:00'))
  arm('yesterday', '15:00', '16:00')
  vi.setSystemTime(at('08:25'))
  await followMoved()
  vi.setSystemTime(Date.parse(at('08:25')) + 24 * 3_600_000)
  await followMoved()
  // The calendarId shows that the event had been found the day before, so it is the past date that
  // prevents the cancelling.
  expect(getArmedJoin('yesterday')).toMatchObject({ status: 'armed', calendarId: expect.any(String) })
  expect(notices).toHaveLength(1)

  // Who is reminded a quarter of an hour before is told when it begins.
  vi.setSystemTime(at('10:45'))
  await checkJoins()
  // The reminder is due at 10:45, yet its title names the start of the meeting itself.
  expect(notices.at(-1)).toBe(`“before” begins at ${localMinute(new Date(at('11:00'))).slice(-5)}`)
})
