import '../../frame/storage/testing.ts'

import { expect, test, vi } from 'vitest'
import { armJoin } from './armedJoins.ts'
import { checkJoins } from './joins.ts'

const notify = vi.hoisted(() => vi.fn())
vi.mock(import('../../frame/notifications/index.ts'), async original => ({
  ...(await original()),
  showNotification: notify,
}))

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
