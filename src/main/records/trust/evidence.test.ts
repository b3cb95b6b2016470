/*
 * Checks how decisions stored one by one are summed up by category and platform, when such a sum
 * can become a policy, and how an agent's rows are read back. The tests share one table, so it is
 * emptied before each of them. The clock is faked, since the order of the results hangs on when
 * each decision was made.
 */
import '../../frame/storage/testing.ts'

import { beforeEach, expect, test, vi } from 'vitest'
import type { TrustEvidence } from '../../../contract/index.ts'
import { db } from '../../frame/storage/index.ts'
import {
  getTrustPattern,
  insertTrustEvidence,
  listTrustEvidenceForAgent,
  listTrustPatterns,
} from './index.ts'

const WS = 'ws-default'

beforeEach(() => {
  db.exec('DELETE FROM trust_evidence_log')
  vi.useFakeTimers({ toFake: ['Date'] })
  return () => vi.useRealTimers()
})

function decide(
  decisions: readonly TrustEvidence['decision'][],
  platformId?: string,
  workspaceId = WS,
): void {
  for (const decision of decisions) {
    // Gives each decision a time of its own. With equal times, the order of `listTrustPatterns`
    // would be left open.
    vi.advanceTimersByTime(1000)
    insertTrustEvidence({ workspaceId, actionCategory: 'send', platformId, decision, context: {} })
  }
}

const FOUR = ['approved', 'approved', 'approved', 'approved'] as const

// Five approvals are enough, four are not. Skipped and overridden decisions neither count nor
// stand in the way, but a single rejection outweighs even eight approvals.
test.each([
  [[...FOUR, 'approved'], true],
  [[...FOUR, 'skipped', 'skipped', 'overridden'], false],
  [[...FOUR, 'skipped', 'overridden', 'approved'], true],
  [['rejected', ...FOUR, ...FOUR], false],
] as const)('%j can become a policy: %s', (decisions, promotable) => {
  decide(decisions, 'gmail')
  // If these two rejections leaked into the pattern for Gmail in this workspace, no case could be
  // promotable.
  decide(['rejected'], 'slack')
  decide(['rejected'], 'gmail', 'ws-other')
  expect(getTrustPattern(WS, 'send', 'gmail')?.promotable).toBe(promotable)
})

test('each platform has its own pattern', () => {
  decide(['approved'], 'slack')
  decide(['skipped', 'overridden'], 'gmail')
  expect(getTrustPattern(WS, 'send')?.platformId).toBe('gmail')
  // An explicit null is not the same as no platform: it is compared with `=`, which matches no row
  // in SQL. That holds below too, where a group without a platform exists.
  expect(getTrustPattern(WS, 'send', null)).toBeNull()
  decide(['rejected'])
  expect(getTrustPattern(WS, 'send')).toEqual({
    actionCategory: 'send',
    called: null,
    platformId: null,
    approvedCount: 0,
    rejectedCount: 1,
    skippedCount: 0,
    lastDecisionAt: new Date().toISOString(),
    promotable: false,
  })
  expect(getTrustPattern(WS, 'send', null)).toBeNull()
  decide(['approved'], 'slack')
  expect(listTrustPatterns(WS).map(pattern => pattern.platformId)).toEqual(['slack', null, 'gmail'])
})

test('an agent’s evidence is read newest first, also where its context is damaged', () => {
  const decided = {
    workspaceId: WS,
    actionCategory: 'skill-install',
    agentId: 'ada',
    decision: 'approved',
  } as const
  insertTrustEvidence({ ...decided, context: { skillId: 'a' } })
  db.exec("UPDATE trust_evidence_log SET context = '{'")
  insertTrustEvidence({ ...decided, context: { skillId: 'b' } })
  decide(['approved'])
  expect(listTrustEvidenceForAgent('ada').map(row => row.context)).toEqual([{ skillId: 'b' }, {}])
  expect(listTrustEvidenceForAgent('ada', 1)).toHaveLength(1)
})
