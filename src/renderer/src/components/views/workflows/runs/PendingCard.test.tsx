/*
 * Checks that the heading above the cards counts only the steps still without an answer, though
 * answered ones stay in the list.
 */
import { expect, test } from 'vitest'
import { render } from '../../../../../shared/testing.tsx'
import type { PendingItem } from './live.ts'
import { PendingCards } from './PendingCard.tsx'

test('what the user has answered already doesn’t count as waiting for them', async () => {
  // Three items, of which the middle one is answered, so 3 - 1 = 2 are counted.
  const items = [undefined, 'approve', undefined].map((answered, at) => {
    const item = {
      kind: 'approval',
      taskId: `t${at}`,
      agentName: 'Juno',
      stepOrder: at,
      origin: {},
      answered,
    }
    return item as unknown as PendingItem
  })
  const { page } = await render(<PendingCards items={items} waiting={items} answer={async () => {}} />)
  expect(page.querySelector('h3')?.textContent).toBe('2 wait for you')
})
