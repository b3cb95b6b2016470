import type { ApprovalLevel, Policy } from '../../contract/index.ts'
import { SUITE_APP_TO_SERVICE } from '../../contract/platforms.ts'
import { CONSTITUTIONALLY_GATED_CATEGORIES, PRIVILEGED_EXECUTION } from './constitution.ts'
import { listRatifiedPolicies } from './policies.ts'

/** How much an action on a connected service needs the user, by the policies as they are at this moment. */
export function checkDispatch(
  workspaceId: string,
  actionCategory: string,
  platformId?: string | null,
): ApprovalLevel {
  if (actionCategory === PRIVILEGED_EXECUTION) return 'block'
  const levels = listRatifiedPolicies(workspaceId)
    .filter(policy => covers(policy, actionCategory, platformId))
    .flatMap(policy => levelFor(policy, actionCategory))
  if (CONSTITUTIONALLY_GATED_CATEGORIES.includes(actionCategory)) {
    return levels.includes('block') ? 'block' : 'gate'
  }
  return levels[0] ?? 'gate'
}

function covers({ scope }: Policy, category: string, platformId?: string | null): boolean {
  const { actionCategories } = scope
  const isOfCategory = actionCategories.length === 0 || actionCategories.includes(category)
  return isOfCategory && (!scope.platformId || isPartOf(scope.platformId, platformId))
}

/** A policy for a suite holds for each of its products. */
const isPartOf = (scope: string, platformId?: string | null): boolean =>
  scope === platformId || Object.values(SUITE_APP_TO_SERVICE[scope] ?? {}).some(id => id === platformId)

/** Categories are also names of outside tools, such as "toString". */
function levelFor({ content: { approvalLevels } }: Policy, category: string): ApprovalLevel[] {
  const level = Object.hasOwn(approvalLevels, category) && approvalLevels[category]
  return level ? [level] : []
}
