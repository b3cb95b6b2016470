import '../../frame/storage/testing.ts'

import { expect, test, vi } from 'vitest'
import { armJoin } from './armedJoins.ts'
import { checkJoins } from './joins.ts'

const notify = vi.hoisted(() => vi.fn())
vi.mock(import('../../frame/notifications/index.ts'), async original => ({
  ...(await original()),
  showNotification: notify,
}))

test('a call that is to be recorded is told of once when it begins', async () => {
  const now = Date.now()
  armJoin({
    id: 'j1',
    eventId: 'e1',
    appId: 'zoom',
    title: 'Weekly plan',
    startsAt: new Date(now - 1000).toISOString(),
    endsAt: new Date(now + 3_600_000).toISOString(),
    mode: 'virtual',
  })
  await checkJoins()
  await checkJoins()
  expect(notify.mock.calls).toEqual([[expect.objectContaining({ title: '“Weekly plan” begins' })]])
})
