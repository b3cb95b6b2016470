import '../../frame/storage/testing.ts'

import { expect, test, vi } from 'vitest'
import type { WindowInfo } from '../../frame/desktopAccess/index.ts'
import { localMinute } from '../../frame/text/index.ts'
import { armJoin, getArmedJoin } from './armedJoins.ts'
import { checkJoins } from './joins.ts'

const notify = vi.hoisted(() => vi.fn())
vi.mock(import('../../frame/notifications/index.ts'), async original => ({
  ...(await original()),
  showNotification: notify,
}))

let windows: WindowInfo[] = []
vi.mock(import('./call/index.ts'), async original => ({
  ...(await original()),
  scanWindows: async () => windows,
}))
let inCalendar: { eventStartsAt: string; calendarId: string } | undefined
vi.mock(import('./calendar/index.ts'), async original => ({
  ...(await original()),
  findInCalendar: () => inCalendar,
}))

const MINUTE = 60_000
const told = () => notify.mock.calls.map(([{ title }]) => title)
/** A reminder of a meeting that begins in so many minutes. */
const arm = (title: string, inMinutes: number, lasts = 60) =>
  armJoin({
    id: title,
    eventId: title,
    appId: 'meet',
    title,
    startsAt: new Date(Date.now() + inMinutes * MINUTE).toISOString(),
    endsAt: new Date(Date.now() + (inMinutes + lasts) * MINUTE).toISOString(),
    mode: 'virtual',
  })

test('a reminder of an event without a length comes, and goes after a quarter of an hour', async () => {
  notify.mockClear()
  arm('Call Ann', -1, 0)
  arm('Call Bob', -16, 0)
  await checkJoins()
  expect(told()).toEqual(['“Call Ann” begins'])
  expect(['Call Ann', 'Call Bob'].map(id => getArmedJoin(id)?.status)).toEqual(['armed', 'expired'])
})

test('who is reminded hours before is told the calendar’s time', async () => {
  notify.mockClear()
  const start = new Date(Date.now() + 2 * 60 * MINUTE)
  inCalendar = { eventStartsAt: start.toISOString(), calendarId: 'c' }
  arm('Plan', 0)
  inCalendar = undefined
  await checkJoins()
  const time = localMinute(start).slice(-5)
  expect(told()).toEqual([expect.stringMatching(new RegExp(`^“Plan” is .*at ${time} by your calendar$`))])
})

test('a call that is opened early is told of once, whatever tab is in front', async () => {
  notify.mockClear()
  arm('Sales', 1)
  for (const title of ['Sales', 'News', 'Sales']) {
    windows = [{ ownerName: 'Google Chrome', title } as WindowInfo]
    await checkJoins()
  }
  expect(told()).toEqual([expect.stringMatching('“Sales” begins at ')])
})

test.each([
  ['when it begins', 1000, 'begins'],
  ['on a computer that was asleep until its middle', 30 * 60_000, 'has begun'],
])('a call that is to be recorded is told of once %s', async (_, agoMs, said) => {
  notify.mockClear()
  const now = Date.now()
  armJoin({
    id: said,
    eventId: said,
    appId: 'zoom',
    title: 'Weekly plan',
    startsAt: new Date(now - agoMs).toISOString(),
    endsAt: new Date(now + 3_600_000).toISOString(),
    mode: 'virtual',
  })
  await checkJoins()
  await checkJoins()
  expect(notify.mock.calls).toEqual([[expect.objectContaining({ title: `“Weekly plan” ${said}` })]])
})
