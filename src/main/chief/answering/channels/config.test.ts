/*
 * Tests the chief's setup, its notice of a former name, and its proposals of policies by sending
 * requests to the registered handlers, then looking at the stored records and agent files. The
 * tests share their storage and build on each other: the first one creates the chief, whose agent
 * the last one needs. The storage's testing module is imported first, so it is evaluated before
 * the modules that use storage.
 */
import '../../../frame/storage/testing.ts'
import { beforeAll, expect, test } from 'vitest'
import { request } from '../../../../../test/request.ts'
import { DEFAULT_WS_ID, db, setAppPref } from '../../../frame/storage/index.ts'
import { listAgents, readAgentFile } from '../../../records/agents/index.ts'
import { listPolicies } from '../../../records/governance/index.ts'
import { insertTrustEvidence } from '../../../records/trust/index.ts'
import { registerChiefHandlers } from '../index.ts'

beforeAll(registerChiefHandlers)

test('the chief comes into being once, when its onboarding is completed', async () => {
  expect(await request('chief:chat', 's', 'Hello')).toEqual({
    error: 'Chief not initialized — complete onboarding first.',
  })
  expect(await request('chief:proposePolicy', 'email')).toEqual({ error: 'Chief not initialized.' })
  // One real answer, one of blanks and one empty: the last two must leave no fact in User.md.
  const seedAnswers = { q1: 'The spring range', q2: ' ', q3: '' }
  const config = await request('chief:saveConfig', {
    personality: 'concise',
    seedAnswers,
    onboardingComplete: true,
  })
  // Completing the onboarding again returns the same config, and the list below still holds a
  // single agent.
  expect(await request('chief:saveConfig', { onboardingComplete: true })).toEqual(config)
  expect(listAgents(DEFAULT_WS_ID)).toMatchObject([
    { id: config.agentId, name: 'Kaelo', profile: { tone: 'concise' } },
  ])

  // The first answer is sent a second time along with a new one. The file must then hold both
  // facts once, not the first one twice.
  await request('chief:saveConfig', { seedAnswers: { ...seedAnswers, q3: 'Early' } })
  // The lookahead leaves out the ' (noted' part at the end of a line, so the comparison doesn't
  // depend on it.
  const facts = readAgentFile(config.agentId ?? '', 'User.md').match(/^- .*(?= \(noted)/gm)
  expect(facts).toEqual(['- Priorities to keep in mind: The spring range', '- How the user works: Early'])
})

test('a former name is told once', async () => {
  setAppPref('chief_renamed_from', 'Max')
  expect(await request('chief:renameNotice')).toEqual({ from: 'Max' })
  expect(await request('chief:renameNotice')).toEqual({ from: null })
})

test('only what was always approved, everywhere, can be proposed to need no approval', async () => {
  const decide = (
    actionCategory: string,
    decision: 'approved' | 'rejected',
    count: number,
    platformId?: string,
  ) => {
    for (let index = 0; index < count; index++)
      insertTrustEvidence({ workspaceId: DEFAULT_WS_ID, actionCategory, decision, platformId, context: {} })
  }
  // Notes have 6 approvals and no rejection. Mail has 6 approvals in service 'a' and 1 rejection
  // in 'b', so the answer depends on whether a service is named. The financial category has 9
  // approvals.
  decide('notes', 'approved', 6)
  decide('mail', 'approved', 6, 'a')
  decide('mail', 'rejected', 1, 'b')
  decide('financial_transaction', 'approved', 9)

  expect(await request('chief:proposePolicy', 'notes')).toMatchObject({
    proposed: true,
    title: 'Auto-approve "notes" actions',
  })
  expect(db.all('SELECT status, proposed_by FROM policies')).toEqual([
    { status: 'proposed', proposed_by: 'chief' },
  ])
  // Without a service, the decisions of all services are counted together: 6 to 1, which a single
  // rejection is enough to refuse.
  expect(await request('chief:proposePolicy', 'mail')).toEqual({
    proposed: false,
    reason: 'Only 6 approvals and 1 rejections — need 5+ approvals with 0 rejections.',
    approved: 6,
    rejected: 1,
  })
  // A refusal in one service is nothing against another one.
  expect(await request('chief:proposePolicy', 'mail', 'a')).toMatchObject({ proposed: true })
  expect(listPolicies(DEFAULT_WS_ID)[0]?.scope).toEqual({ platformId: 'a', actionCategories: ['mail'] })
  expect(await request('chief:proposePolicy', 'other')).toMatchObject({ proposed: false, approved: 0 })
  // Nine approvals without a rejection satisfy the count, so this refusal comes from the
  // constitutional check. The count is reported all the same.
  expect(await request('chief:proposePolicy', 'financial_transaction')).toMatchObject({
    proposed: false,
    reason: expect.stringMatching(/^Constitutional validation failed: Constitutional guarantee #/),
    approved: 9,
  })

  await request('chief:declineProposal', 'notes', 'I want to see them.')
  const { agentId } = await request('chief:getConfig')
  // Without the m flag, $ matches just at the end of the file, so the entry has to be the last
  // thing in it.
  expect(readAgentFile(agentId ?? '', 'Learn.md')).toMatch(
    /\n\n---\nDate: \S+Z\nProposal declined for: "notes"\nReason: I want to see them\.\n$/,
  )
  expect(db.get('SELECT count(*) AS count FROM declined_promotions')).toEqual({ count: 1 })
})
