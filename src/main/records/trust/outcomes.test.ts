/*
 * Checks what a recorded outcome does to an agent: which counters it raises, what it leaves in the
 * log and which suggestion follows. Some tests go through the request channels, so the handlers
 * are registered once on loading. Each test works with a new agent, so its counters and log start
 * empty.
 */
import '../../frame/storage/testing.ts'

import { beforeEach, expect, test, vi } from 'vitest'
import { request } from '../../../../test/request.ts'
import type { TaskStatus, TrustMode } from '../../../contract/index.ts'
import { DEFAULT_WS_ID, db } from '../../frame/storage/index.ts'
import { createAgent } from '../agents/index.ts'
import { createTask } from '../tasks/index.ts'
import {
  getAgentTrustStats,
  listAgentOutcomes,
  recordTaskOutcome,
  registerTrustHandlers,
  setTrustMode,
} from './index.ts'

registerTrustHandlers()

let agentId: string

beforeEach(() => {
  agentId = createAgent({ workspaceId: DEFAULT_WS_ID, name: 'Ada', icon: '', color: '' }).id
})

const suggestion = () => getAgentTrustStats(agentId).trustSuggestion

/**
 * Demotions are judged by these task rows, not by the agent's counters or its log, so a test of
 * suggestions has to set up both.
 */
function finishTask(status: TaskStatus): void {
  createTask({ workspaceId: DEFAULT_WS_ID, text: '', status, agentId, agentName: 'Ada', agentColor: '' })
}

// Misunderstood and skipped tasks don't count as completed. A rejection without a category raises
// the counters for quality, yet is logged with null.
test.each([
  ['approved', undefined, { tasksCompleted: 1, tasksApproved: 1 }],
  ['revised', undefined, { tasksCompleted: 1, tasksRevised: 1 }],
  ['rejected', undefined, { tasksCompleted: 1, tasksRejected: 1, tasksRejectedQuality: 1 }],
  ['rejected', 'quality', { tasksCompleted: 1, tasksRejected: 1, tasksRejectedQuality: 1 }],
  ['rejected', 'wrong_intent', { tasksRejected: 1, tasksRejectedWrongIntent: 1 }],
  ['rejected', 'workflow_skip', { tasksRejected: 1, tasksRejectedWorkflowSkip: 1 }],
] as const)('%s (%s) raises its own counters only', async (outcome, rejectionCategory, raised) => {
  const before = getAgentTrustStats(agentId)
  expect(await request('agents:recordOutcome', { agentId, outcome, rejectionCategory })).toEqual({ ok: true })
  const approvalRate = outcome === 'approved' ? 100 : 0
  expect(getAgentTrustStats(agentId)).toEqual({ ...before, ...raised, approvalRate })
  expect(listAgentOutcomes(agentId)).toMatchObject([
    { outcome, rejectionCategory: rejectionCategory ?? null, taskId: null },
  ])
})

test('a finished task that is flagged counts once, as rejected', () => {
  // The rejection of 'b' first takes its approval back, so completed goes from 2 to 1 and up to 2
  // again, while approved stays at 1. One of two judged tasks gives 50.
  for (const taskId of ['a', 'b']) recordTaskOutcome(agentId, 'approved', null, { taskId })
  recordTaskOutcome(agentId, 'rejected', 'quality', { taskId: 'b' })
  const counted = { tasksCompleted: 2, tasksApproved: 1, tasksRejected: 1, approvalRate: 50 }
  expect(getAgentTrustStats(agentId)).toMatchObject(counted)
})

test('a category that there is not changes nothing', async () => {
  // The cast gets an unknown category past the compiler. It has to be refused before
  // `recordTaskOutcome` runs, since that writes the log before it counts.
  const rejectionCategory = 'quality = 9, name' as 'quality'
  const answer = await request('agents:recordOutcome', { agentId, outcome: 'rejected', rejectionCategory })
  expect(answer).toEqual({ ok: false, error: expect.stringContaining('must be one of quality') })
  expect(getAgentTrustStats(agentId).tasksRejected).toBe(0)
  expect(listAgentOutcomes(agentId)).toEqual([])
})

test('outcomes of one moment are read in their order, from any one on', () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  try {
    // The clock stands still, so the ids share their time and only the running number orders them.
    // It is padded with zeros, as '10' would otherwise sort before '9'.
    for (let n = 0; n < 12; n++) recordTaskOutcome(agentId, 'approved', null, { taskId: `${n}` })
  } finally {
    vi.useRealTimers()
  }
  recordTaskOutcome(agentId, 'rejected', null, { taskText: 'x'.repeat(600), note: 'Wrong year' })
  const all = listAgentOutcomes(agentId)
  expect(all.slice(0, 12).map(outcome => outcome.taskId)).toEqual([...Array(12).keys()].map(String))
  expect(all[12]).toMatchObject({ taskText: 'x'.repeat(500), note: 'Wrong year' })
  expect(listAgentOutcomes(agentId, all[9]?.id)).toEqual(all.slice(10))
})

test('the tenth good outcome suggests a promotion, which changes no mode', () => {
  for (let n = 0; n < 9; n++) recordTaskOutcome(agentId, 'approved')
  expect(suggestion()).toBeNull()
  recordTaskOutcome(agentId, 'approved')
  expect(getAgentTrustStats(agentId)).toMatchObject({
    trustMode: 'supervised',
    trustSuggestion: 'promote_to_semi',
    trustSuggestedAt: expect.stringMatching(/^\d{4}-\d\d-\d\d \d\d:\d\d:\d\d$/),
  })
  // One revision leaves 10 of 11, or 91 percent, which still suffices. The second makes it 10 of
  // 12, or 83, below the 85 needed, and the suggestion is withdrawn.
  for (let n = 0; n < 2; n++) recordTaskOutcome(agentId, 'revised')
  expect(suggestion()).toBeNull()
})

// For `semi`, 3 failures leave 70 percent and 4 leave 60, on either side of the limit of 65. For
// `autonomous`, 80 and 70 lie around 75. A supervised agent can't be demoted, even at 0.
test.each<[TrustMode, number, string | null]>([
  ['supervised', 10, 'promote_to_semi'],
  ['semi', 3, 'promote_to_autonomous'],
  ['semi', 4, 'demote_to_supervised'],
  ['autonomous', 2, null],
  ['autonomous', 3, 'demote_to_semi'],
])('%s with %i failures in the last ten tasks: %s', (mode, failures, expected) => {
  setTrustMode(agentId, mode)
  // Enough for either promotion, so the case of `semi` with 4 failures also shows that a demotion
  // goes first.
  db.run('UPDATE agents SET tasks_completed = 30, tasks_approved = 30 WHERE id = ?', [agentId])
  // These older failures must fall outside the last ten tasks. If they counted, `semi` with 3
  // failures would have 7 of 15, or 47 percent, and be demoted.
  for (let n = 0; n < 5; n++) finishTask('error')
  for (let n = 0; n < 10; n++) finishTask(n < failures ? 'error' : 'done')
  finishTask('running')
  // Suggestions are worked out only when an outcome is recorded, so this has to come last.
  recordTaskOutcome(agentId, 'approved')
  expect(suggestion()).toBe(expected)
})
