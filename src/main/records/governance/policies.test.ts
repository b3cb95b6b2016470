/*
 * Tests policies from proposal to revocation, mostly through the request channels, and calls the
 * constitutional checks directly. One test follows a single policy through its whole life and
 * compares its history and its Markdown. The last two cover failure: a refused request must leave
 * policy and history as they were, and a damaged row must not keep the other policies from being
 * listed. The storage import stands first and is there only for its side effects.
 */
import '../../frame/storage/testing.ts'

import { expect, test } from 'vitest'
import { request } from '../../../../test/request.ts'
import type { PolicyContent, PolicyInput } from '../../../contract/index.ts'
import { db } from '../../frame/storage/index.ts'
import { isConstitutionallyBannedTarget } from './bannedTargets.ts'
import { registerGovernanceHandlers } from './channels.ts'
import { validatePolicyProposal } from './validation.ts'

registerGovernanceHandlers()

/**
 * The tests below share this workspace and don't empty it, so they compare lists with an earlier
 * state and don't expect fixed lengths.
 */
const WS = 'ws-policies'
const CONTENT: PolicyContent = {
  agentAccess: { ada: ['send'] },
  approvalLevels: { send: 'auto', read: 'auto' },
  provisioningPermissions: {},
  computerUseAllowlist: ['com.apple.mail'],
}
/**
 * The blank line in safestPath is there for the rendering test, which expects it to disappear.
 */
const INPUT: PolicyInput = {
  workspaceId: WS,
  title: 'Mail',
  scope: { platformId: 'gmail', actionCategories: ['send', 'read'] },
  content: CONTENT,
  pros: ['Fast'],
  cons: [],
  safestPath: 'Ask.\n\nAlways.',
  proposedBy: 'chief',
}

// A null guarantee means that the content is valid; the first row shows that levels stricter than
// 'auto' pass. In the row with both money and privileged execution, guarantee 9 is reported and
// not 2, because privileged execution is checked first. In the last row the harmless first entry
// is passed over and the message names the second.
test.each<[levels: object, allowlist: string[], guarantee: number | null, message?: RegExp]>([
  [{ financial_transaction: 'gate', destructive_external: 'block', privileged_execution: 'block' }, [], null],
  [{ destructive_external: 'auto' }, [], 1, /prohibits auto-approval of 'destructive_external' actions/],
  [{ financial_transaction: 'auto' }, [], 2, /prohibits auto-approval/],
  [{ public_account_creation: 'auto' }, [], 3, /prohibits auto-approval/],
  [{ public_account_creation: 'ask' }, [], 3, /requires 'block' or 'gate' .* Got 'ask'\.$/],
  [{ financial_transaction: 'auto', privileged_execution: 'gate' }, [], 9, /prohibits any policy delegation/],
  [{}, ['com.apple.mail', 'com.MyBank.app'], 2, /adding 'com\.MyBank\.app' to the computer-use allowlist/],
])('the constitution judges %j with %j', (approvalLevels, computerUseAllowlist, guarantee, message) => {
  // The cast admits levels that the contract doesn't know, such as 'ask'.
  const content = { approvalLevels, computerUseAllowlist } as Partial<PolicyContent>
  expect(validatePolicyProposal({ content })).toEqual(
    guarantee === null
      ? { valid: true }
      : { valid: false, violatedGuarantee: guarantee, message: expect.stringMatching(message as RegExp) },
  )
})

// Covers web domains, app names and bundle ids, in mixed case. The last row guards against
// matching too much: 'paypal-com.example' contains a known name but is another domain.
test.each([
  [true, ['www.PayPal.com', 'secure.chase.com', 'crypto.com', 'Password Manager', 'com.lastpass.LastPass']],
  [true, ['com.agilebits.onepassword7', 'com.1password.1password', 'vault.bitwarden.com']],
  [
    true,
    ['my.1password.eu', 'vault.bitwarden.eu', 'www.paypal.de', 'com.apple.Passwords', 'Keychain Access'],
  ],
  [false, ['com.apple.mail', 'paypal-com.example', 'docs.example.com']],
])('no agent may ever drive these: %s', (isBanned, targets) => {
  // Whole lists are compared, so a failure shows at which position a target was judged
  // differently.
  expect(targets.map(isConstitutionallyBannedTarget)).toEqual(targets.map(() => isBanned))
})

test('a policy is proposed, ratified, amended and revoked, and its history tells all of it', async () => {
  const { id, ...proposed } = await request('governance:policy:create', INPUT)
  expect(proposed).toMatchObject({ ...INPUT, status: 'proposed', ratifiedAt: null, revokedAt: null })
  const { ratifiedAt } = await request('governance:policy:ratify', id)
  // Only a proposed policy can be ratified. The history below holds a single 'ratified' entry, so
  // the refused attempt must not have been recorded.
  await expect(request('governance:policy:ratify', id)).rejects.toThrow(
    `Policy ${id} is ratified, not proposed`,
  )
  const changes = { approvalLevels: { send: 'gate' } } as const
  // Only 'send' was in the changes; 'read' and the allowlist have to survive the merge.
  expect(await request('governance:policy:amend', id, changes, 'Ask before sending')).toMatchObject({
    status: 'ratified',
    content: { ...CONTENT, approvalLevels: { send: 'gate', read: 'auto' } },
  })
  const { revokedAt } = await request('governance:policy:revoke', id, 'Too risky')
  await expect(request('governance:policy:revoke', id, 'Again')).rejects.toThrow('is already revoked')

  const history = await request('governance:policy:audit', id)
  expect(history.map(entry => [entry.event_type, entry.actor, entry.content])).toEqual([
    ['proposed', 'chief', 'Policy "Mail" proposed'],
    ['ratified', 'user', `Policy ratified by user at ${ratifiedAt}`],
    ['amended', 'user', 'Ask before sending'],
    ['revoked', 'user', 'Policy revoked: Too risky'],
  ])
  // The third entry is the amendment, and its snapshot is the content before the change, with
  // 'send' still on 'auto'.
  expect(JSON.parse(String(history[2]?.policy_snapshot))).toEqual(CONTENT)

  // 'send' has become 'gate', but 'read' is still 'auto', which is why the line on agents mentions
  // those whose access asks for approval. The cons are empty and leave just their heading.
  expect(await request('governance:policy:render', id)).toBe(`# Policy: Mail
**Status:** REVOKED  |  **Proposed:** ${proposed.proposedAt}
**Ratified:** ${ratifiedAt}
**Revoked:** ${revokedAt}
## Scope
- Platform: gmail
- Accounts: all that are or will be connected there
- Agents: all, even those whose access asks for approval
- Action categories: send, read
## Approval Levels
- \`send\`: **gate**
- \`read\`: **auto**
## Agent Access
- ada: send
## Pros
- Fast
## Cons
## Safest Path
Ask.
Always.`)
})

test('what is refused leaves nothing behind', async () => {
  const before = await request('governance:policy:create', INPUT)
  const amend = (changes: object, note: string) =>
    request('governance:policy:amend', before.id, changes, note)
  // The money level breaks guarantee 2, and the number in the message identifies it.
  await expect(amend({ approvalLevels: { financial_transaction: 'auto' } }, 'Pay')).rejects.toThrow('#2')
  await expect(amend({}, '')).rejects.toThrow('Say in a note')
  expect(await request('governance:policy:get', before.id)).toEqual(before)
  // The one entry is the proposal; neither refused amendment may add another.
  expect(await request('governance:policy:audit', before.id)).toHaveLength(1)

  const policies = await request('governance:policy:list', WS)
  // A number stands where the scope needs a list, which the type would forbid without the cast.
  const unreadable = { ...INPUT, scope: { actionCategories: 5 } } as unknown as PolicyInput
  await expect(request('governance:policy:create', unreadable)).rejects.toThrow('must be a list')
  expect(await request('governance:policy:list', WS)).toEqual(policies)
})

test('a policy that can’t be read any more stops no decision', async () => {
  const { id } = await request('governance:policy:create', INPUT)
  const others = (await request('governance:policy:list', WS)).filter(policy => policy.id !== id)
  // The first value is a record with a part of the wrong kind, the second a very long text that
  // isn't a record. Both are valid JSON, so it is the check of the shape that has to reject them,
  // and the list then leaves the policy out.
  for (const scope of [{ actionCategories: 5 }, 'x'.repeat(10_000_000)]) {
    db.run('UPDATE policies SET scope = ? WHERE id = ?', [JSON.stringify(scope), id])
    expect(await request('governance:policy:list', WS)).toEqual(others)
  }
})
