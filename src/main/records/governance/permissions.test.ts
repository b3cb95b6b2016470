/*
 * Tests two decisions: whether an action on a service may run, asked through the request channel,
 * and whether an agent may control an app, asked by a direct call. Service tests build policies
 * with a helper that takes them through the real create, ratify, revoke and amend steps, and the
 * table is emptied before each test. Agents are created once while the module loads and are shared
 * by the computer-use tests. The storage import stands first and is there only for its side
 * effects.
 */
import '../../frame/storage/testing.ts'

import { beforeEach, expect, test } from 'vitest'
import { request } from '../../../../test/request.ts'
import type { AppPermission, PolicyScope } from '../../../contract/index.ts'
import { saveChiefConfig, setComputerUseEnabled } from '../../frame/settings/index.ts'
import { DEFAULT_WS_ID, db } from '../../frame/storage/index.ts'
import { createAgent } from '../agents/index.ts'
import { registerGovernanceHandlers } from './channels.ts'
import { checkComputerUseDispatch } from './computerUse.ts'
import { amendPolicy, createPolicy, ratifyPolicy, revokePolicy } from './policies.ts'

// Runs once, before the tests, because they send their requests to channels that this call
// registers.
registerGovernanceHandlers()

// A policy left from an earlier test would be older than the new ones and could decide in their
// place.
beforeEach(() => db.exec('DELETE FROM policies'))

interface Kept {
  /**
   * Plain strings, wider than the contract's levels, which is why the helper casts them.
   */
  readonly levels: Readonly<Record<string, string>>
  readonly scope?: Partial<PolicyScope>
  readonly workspaceId?: string
  /**
   * Left out, the policy simply stays ratified.
   */
  readonly after?: 'proposed' | 'revoked' | { readonly amendedTo: string }
}

/** Adds a ratified policy, or one in the status that `after` leads to. */
function keep({ levels, scope = {}, workspaceId = DEFAULT_WS_ID, after }: Kept): string {
  const { id } = createPolicy({
    workspaceId,
    title: 'Mail',
    scope: { actionCategories: [], ...scope },
    content: {
      agentAccess: {},
      approvalLevels: levels as Record<string, 'auto'>,
      provisioningPermissions: {},
    },
    pros: [],
    cons: [],
    safestPath: '',
    proposedBy: 'user',
  })
  // Creation alone leaves a policy proposed, so this case stops here. Revoking and amending below
  // act on a policy that has already been ratified.
  if (after === 'proposed') return id
  ratifyPolicy(id)
  if (after === 'revoked') revokePolicy(id, 'No longer')
  else if (after) amendPolicy(id, { approvalLevels: { send: after.amendedTo as 'auto' } }, 'Changed')
  return id
}

/**
 * Neither constant names a platform or category in its scope, so each applies to whatever is asked
 * unless a row adds a scope.
 */
const AUTO = { levels: { send: 'auto' } }
const BLOCK = { levels: { send: 'block' } }

// Policies are listed from the oldest to the newest, and where several apply, the first with a
// level for the category answers: BLOCK before AUTO gives 'block', while a policy that only knows
// 'read' is skipped. Without an answer the result is 'gate', or 'block' for privileged execution.
// Money differs: a newer 'block' wins over an older 'gate', but only if its scope covers the
// service. The 'toString' row fails if levels are looked up through the prototype, where each
// plain object has a function of that name.
test.each<[name: string, category: string, policies: readonly Kept[], answer: string]>([
  ['no policy', 'send', [], 'gate'],
  ['one for every category and service', 'send', [AUTO], 'auto'],
  ['only proposed', 'send', [{ ...AUTO, after: 'proposed' }], 'gate'],
  ['revoked', 'send', [{ ...AUTO, after: 'revoked' }], 'gate'],
  ['amended', 'send', [{ ...AUTO, after: { amendedTo: 'block' } }], 'block'],
  ['the older of two', 'send', [BLOCK, AUTO], 'block'],
  ['the newer once the older is revoked', 'send', [{ ...BLOCK, after: 'revoked' }, AUTO], 'auto'],
  ['the first with a level for the category', 'send', [{ levels: { read: 'block' } }, AUTO], 'auto'],
  ['another workspace', 'send', [{ ...AUTO, workspaceId: 'other' }], 'gate'],
  ['this service', 'send', [{ ...AUTO, scope: { platformId: 'gmail' } }], 'auto'],
  ['the suite of this service', 'send', [{ ...AUTO, scope: { platformId: 'google_workspace' } }], 'auto'],
  ['another suite', 'send', [{ ...AUTO, scope: { platformId: 'microsoft_365' } }], 'gate'],
  ['another service', 'send', [{ ...BLOCK, scope: { platformId: 'slack' } }, AUTO], 'auto'],
  ['this category', 'send', [{ ...AUTO, scope: { actionCategories: ['read', 'send'] } }], 'auto'],
  ['another category', 'send', [{ ...AUTO, scope: { actionCategories: ['read'] } }], 'gate'],
  ['a tool named as what every object has', 'toString', [AUTO], 'gate'],
  ['money', 'financial_transaction', [{ levels: { financial_transaction: 'gate' } }], 'gate'],
  [
    'money, refused by the newer policy',
    'financial_transaction',
    [{ levels: { financial_transaction: 'gate' } }, { levels: { financial_transaction: 'block' } }],
    'block',
  ],
  [
    'money, refused for another service',
    'financial_transaction',
    [{ levels: { financial_transaction: 'block' }, scope: { platformId: 'stripe' } }],
    'gate',
  ],
  ['root, without a policy', 'privileged_execution', [], 'block'],
])('an action on a service: %s', async (_name, category, policies, answer) => {
  // Kept one after another, so that the order in the table is the order of the row.
  for (const policy of policies) keep(policy)
  expect(await request('governance:dispatch:check', DEFAULT_WS_ID, category, 'gmail')).toBe(answer)
})

test('not even a stored policy approves what the constitution keeps from it', async () => {
  const id = keep(AUTO)
  // Creating or amending a policy with these levels would throw, so they are written straight into
  // the table.
  const levels = { destructive_external: 'auto', privileged_execution: 'auto' }
  // The stored record holds approvalLevels alone; reading it fills the other parts with empty
  // defaults, so the policy still loads.
  db.run('UPDATE policies SET content = ? WHERE id = ?', [JSON.stringify({ approvalLevels: levels }), id])
  const check = (category: string) => request('governance:dispatch:check', DEFAULT_WS_ID, category)
  // The answers follow the order of the keys: 'gate' for destructive_external, 'block' for
  // privileged_execution.
  expect(await Promise.all(Object.keys(levels).map(check))).toEqual(['gate', 'block'])
})

test('a revocation holds for the very next check', async () => {
  const id = keep(AUTO)
  const check = () => request('governance:dispatch:check', DEFAULT_WS_ID, 'send', 'gmail')
  expect(await check()).toBe('auto')
  // The promise is awaited only after the second check, so the test fails if the revocation takes
  // effect later than the request that follows it.
  const revoked = request('governance:policy:revoke', id, 'Changed my mind')
  expect(await check()).toBe('gate')
  expect(await revoked).toMatchObject({ status: 'revoked' })
})

/**
 * Full access without approval unless `more` says otherwise. The appId differs from the bundleId
 * by '-id', which lets a test address the same app either way.
 */
const app = (bundleId: string, more: Partial<AppPermission> = {}): AppPermission => ({
  appId: `${bundleId}-id`,
  appName: bundleId,
  bundleId,
  appCategory: 'design',
  accessLevel: 'full',
  requiresApproval: false,
  allowedActions: [],
  ...more,
})

/**
 * Without permissions given, the agent has an empty list, as Chief does below.
 */
const agent = (name: string, appPermissions: readonly AppPermission[] = []) =>
  createAgent({ workspaceId: DEFAULT_WS_ID, name, icon: '', color: '', systemPrompt: '', appPermissions }).id

/**
 * Ada's list holds 'closed' twice, first with no access and then with full access, and a row below
 * expects a block: the later entry must not open what the first one closes. Her full access to the
 * bank app shows that a permission doesn't lift the constitutional ban. 'nobody' is an id without
 * an agent.
 */
const IDS = {
  chief: agent('Chief'),
  ada: agent('Ada', [
    app('reader', { accessLevel: 'read' }),
    app('asking', { requiresApproval: true }),
    app('closed', { accessLevel: 'none' }),
    app('closed'),
    app('my.bank.example'),
  ]),
  nobody: 'nobody',
}

// The reason tells which check decided, since many rows share the decision 'block'. The ban holds
// even for Chief with the switch on, and the switch stops Chief too. For 'asking' the reason still
// says permitted, yet the decision is 'gate' because that permission requires approval.
test.each<[who: keyof typeof IDS, target: string, isOn: boolean, decision: string, reason: RegExp]>([
  ['chief', 'my.bank.example', true, 'block', /^Constitutional prohibition: 'my\.bank\.example' is/],
  ['ada', 'my.bank.example', true, 'block', /^Constitutional prohibition/],
  ['chief', 'reader', false, 'block', /^Computer use is disabled\. Turn on/],
  ['ada', 'reader', false, 'block', /^Computer use is disabled/],
  ['chief', 'anything', true, 'auto', /^Computer use is enabled; Chief acts/],
  ['nobody', 'reader', true, 'block', /^Agent 'nobody' not found\.$/],
  ['ada', 'unlisted', true, 'block', /^Agent 'Ada' has no permission to control 'unlisted'\. Grant/],
  ['ada', 'closed', true, 'block', /has no permission/],
  ['ada', 'reader', true, 'auto', /^Permitted: agent 'Ada' has read access to 'reader'\.$/],
  ['ada', 'reader-id', true, 'auto', /^Permitted/],
  ['ada', 'asking', true, 'gate', /^Permitted: agent 'Ada' has full access/],
])('%s drives %s (switch on: %s): %s', (who, target, isOn, decision, reason) => {
  // Makes Chief the chief for each row, which is what exempts it from needing permissions; the
  // switch is set anew as well, so no row depends on the one before.
  saveChiefConfig({ agentId: IDS.chief })
  setComputerUseEnabled(isOn)
  expect(checkComputerUseDispatch(DEFAULT_WS_ID, IDS[who], target)).toMatchObject({
    decision,
    reason: expect.stringMatching(reason),
  })
})

test('where the chief’s settings are missing, its agent needs permissions like any other', () => {
  setComputerUseEnabled(true)
  // With the row gone nothing marks this agent as the chief, and its empty permission list leads
  // to a block although the switch is on.
  db.exec('DELETE FROM chief_config')
  expect(checkComputerUseDispatch(DEFAULT_WS_ID, IDS.chief, 'reader')).toMatchObject({ decision: 'block' })
})
