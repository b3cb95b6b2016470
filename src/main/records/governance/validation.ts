/*
 * Judges proposed policy content by fixed rules and returns the first one broken, without throwing
 * or storing anything. Privileged execution comes first, then the levels in their own order, then
 * the computer-use allowlist.
 */
import type { PolicyContent } from '../../../contract/index.ts'
import { isConstitutionallyBannedTarget } from './bannedTargets.ts'
import { GATED_BY_GUARANTEE, PRIVILEGED_EXECUTION } from './constitution.ts'

export type PolicyValidation =
  | { readonly valid: true }
  | { readonly valid: false; readonly violatedGuarantee: number; readonly message: string }

/** Whether the constitution allows a policy with this content; else the first guarantee that it would break. */
export function validatePolicyProposal(proposal: {
  readonly content: Partial<PolicyContent>
}): PolicyValidation {
  // Read as plain strings, so that values outside the contract can be compared and reported.
  const levels: Readonly<Record<string, string>> = proposal.content.approvalLevels ?? {}

  // Leaving the category out is fine; if it is named, only 'block' passes.
  if (Object.hasOwn(levels, PRIVILEGED_EXECUTION) && levels[PRIVILEGED_EXECUTION] !== 'block') {
    return violation(
      9,
      `prohibits any policy delegation for '${PRIVILEGED_EXECUTION}'. Agents may never execute sudo/root commands. This category is permanently blocked.`,
    )
  }
  for (const [category, level] of Object.entries(levels)) {
    const guarantee = GATED_BY_GUARANTEE.get(category)
    // Only 'auto' is refused here; 'gate' and 'block' go through.
    if (guarantee && level === 'auto') {
      return violation(
        guarantee,
        `prohibits auto-approval of '${category}' actions. This policy cannot be created.`,
      )
    }
    // Catches unknown levels such as 'ask', which the test for 'auto' lets pass.
    if (category === 'public_account_creation' && level !== 'block' && level !== 'gate') {
      return violation(3, `requires 'block' or 'gate' for '${category}'. Got '${level}'.`)
    }
  }
  const banned = proposal.content.computerUseAllowlist?.find(isConstitutionallyBannedTarget)
  // Compared with undefined, because an empty string would also be falsy.
  if (banned !== undefined) {
    return violation(
      2,
      `prohibits adding '${banned}' to the computer-use allowlist. Banking sites, payment portals, brokerage sites, and password managers are permanently excluded from agent computer-use control.`,
    )
  }
  return { valid: true }
}

const violation = (violatedGuarantee: number, what: string): PolicyValidation => ({
  valid: false,
  violatedGuarantee,
  message: `Constitutional guarantee #${violatedGuarantee} ${what}`,
})
