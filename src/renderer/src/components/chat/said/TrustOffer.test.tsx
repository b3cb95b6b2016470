/*
 * Plays a user who keeps approving and declining, against a stubbed window.tavik whose approval
 * counts live in one object. Each round mounts TrustOffer afresh, so what a refusal changes has to
 * come through localStorage.
 */
import { act } from 'react'
import { afterEach, expect, test, vi } from 'vitest'
import { getControl } from '../../../../shared/index.ts'
import { render } from '../../../../shared/testing.tsx'
import { TrustOffer } from './TrustOffer.tsx'

// Declined counts would otherwise carry over into a later test and suppress its offers.
afterEach(() => {
  vi.unstubAllGlobals()
  localStorage.clear()
})

test('a declined rule is offered again only after twice as many approvals, and others as if nothing was', async () => {
  const approved: Record<string, number> = {}
  const patternOf = (actionCategory: string) => {
    const approvedCount = approved[actionCategory] ?? 0
    return { actionCategory, platformId: 'notion', approvedCount, promotable: approvedCount >= 5 }
  }
  vi.stubGlobal('tavik', {
    ui: { onStateChanged: () => () => {} },
    platforms: { list: async () => [] },
    chief: { declineProposal: async () => {} },
    governance: {
      listTrustPatterns: async () => Object.keys(approved).map(patternOf),
      getTrustPattern: async (_workspace: string, category: string) => patternOf(category),
      listPolicies: async () => [],
    },
  })
  /** Approves this often, looks at the chat and declines what is offered there, after `more` approvals. */
  const offeredAfter = async (category: string, times: number, more = 0) => {
    approved[category] = (approved[category] ?? 0) + times
    const { page, unmount } = await render(<TrustOffer />)
    const offered = page.querySelector('h3')?.textContent.match(/“(.*)”/)?.[1]
    // Raised after the offer was drawn but before it is declined, so the count on the card and the
    // count to be stored differ.
    approved[category] += more
    if (offered) await act(async () => getControl('chief.decline.rule')?.invoke())
    await unmount()
    return offered
  }
  const week = []
  for (let day = 1; day <= 7; day++) week.push(await offeredAfter('Add', 5))
  // Refusals at 5, 10 and 20 approvals move the threshold to 10, 20 and 40. Hence offers at 5, 10
  // and 20, and none at 15, 25, 30 or 35.
  expect(week.map(Boolean)).toEqual([true, true, false, true, false, false, false])
  // Offered at 5 but declined at 10, so 15 isn't enough and 20 is. "Add" stays at 35, below its
  // 40, and doesn't get in the way.
  expect(await offeredAfter('Change', 5, 5)).toBe('Change')
  expect(await offeredAfter('Change', 5)).toBeUndefined()
  expect(await offeredAfter('Change', 5)).toBe('Change')
})
