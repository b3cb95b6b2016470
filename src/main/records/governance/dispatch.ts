import type { ApprovalLevel, Policy } from '../../../contract/index.ts'
import { isServedBy } from '../../../contract/platforms.ts'
import { CONSTITUTIONALLY_GATED_CATEGORIES, PRIVILEGED_EXECUTION } from './constitution.ts'
import { listRatifiedPolicies } from './policies.ts'

/**
 * Whether an action on a connected service needs the user, by the policies of this moment. If nobody says which agent
 * is to act, policies for single agents count, too.
 */
export function checkDispatch(
  workspaceId: string,
  actionCategory: string,
  platformId?: string | null,
  agentId?: string,
): ApprovalLevel {
  if (actionCategory === PRIVILEGED_EXECUTION) return 'block'
  const levels = listRatifiedPolicies(workspaceId)
    .filter(policy => covers(policy, actionCategory, platformId, agentId))
    .flatMap(policy => levelFor(policy, actionCategory))
  if (CONSTITUTIONALLY_GATED_CATEGORIES.includes(actionCategory)) {
    return levels.includes('block') ? 'block' : 'gate'
  }
  return levels[0] ?? 'gate'
}

function covers({ scope }: Policy, category: string, platformId?: string | null, agentId?: string): boolean {
  const { actionCategories } = scope
  if (scope.agentId && agentId && scope.agentId !== agentId) return false
  const isOfCategory = actionCategories.length === 0 || actionCategories.includes(category)
  return isOfCategory && (!scope.platformId || isServedBy(platformId, scope.platformId))
}

/**
 * The level of a category in a policy. Categories can be named by outside tools, so "toString" must not find anything.
 */
function levelFor({ content: { approvalLevels } }: Policy, category: string): ApprovalLevel[] {
  const level = Object.hasOwn(approvalLevels, category) && approvalLevels[category]
  return level ? [level] : []
}
