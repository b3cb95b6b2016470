/*
 * Checks how the approval rate is worked out and what setting a mode changes. The counters are
 * written straight into the agent's row, which keeps the rate apart from the recording of
 * outcomes. One agent serves all tests, so each first writes the columns that it depends on.
 */
import '../../frame/storage/testing.ts'

import { expect, test } from 'vitest'
import { request } from '../../../../test/request.ts'
import { DEFAULT_WS_ID, db } from '../../frame/storage/index.ts'
import { createAgent } from '../agents/index.ts'
import { getAgentTrustStats, registerTrustHandlers } from './index.ts'

registerTrustHandlers()

const { id } = createAgent({ workspaceId: DEFAULT_WS_ID, name: 'Ada', icon: '', color: '' })

// 17 of 20 is 85, also beside 4 unclear tasks, which would make it 71 if they counted. 23 of 40 is
// 57.5 and rounds up to 58. With nothing judged the rate is 0, not a division by zero.
test.each([
  [{ approved: 17, revised: 3, quality: 0, unclear: 0 }, 85],
  [{ approved: 17, revised: 2, quality: 1, unclear: 4 }, 85],
  [{ approved: 23, revised: 17, quality: 0, unclear: 0 }, 58],
  [{ approved: 0, revised: 0, quality: 0, unclear: 4 }, 0],
])('of %o, %i %% are approved', ({ approved, revised, quality, unclear }, rate) => {
  db.run(
    `UPDATE agents SET tasks_approved = ?, tasks_revised = ?, tasks_rejected_quality = ?,
     tasks_rejected_wrong_intent = ?, tasks_completed = NULL WHERE id = ?`,
    [approved, revised, quality, unclear, id],
  )
  // The NULL in `tasks_completed` has to be read as 0.
  expect(getAgentTrustStats(id)).toMatchObject({ approvalRate: rate, tasksCompleted: 0 })
})

test('the user sets the mode, which settles the suggestion', async () => {
  db.run(
    "UPDATE agents SET trust_suggestion = 'promote_to_semi', trust_suggested_at = CURRENT_TIMESTAMP WHERE id = ?",
    [id],
  )
  const before = getAgentTrustStats(id)
  const wrong = 'boss' as 'semi'
  expect(await request('agents:setTrustMode', { agentId: id, mode: wrong })).toEqual({
    ok: false,
    error: 'The mode must be one of autonomous, semi, supervised.',
  })
  // A refused mode must leave the waiting suggestion in place as well.
  expect(getAgentTrustStats(id)).toEqual(before)
  expect(await request('agents:setTrustMode', { agentId: id, mode: 'semi' })).toEqual({ ok: true })
  expect(await request('agents:getTrustStats', id)).toMatchObject({
    trustMode: 'semi',
    trustSuggestion: null,
    trustSuggestedAt: null,
  })
})
