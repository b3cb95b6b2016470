import type { Policy } from '../../contract/index.ts'

/** Without blank lines. */
export function renderPolicyMarkdown(policy: Policy): string {
  const { scope, content } = policy
  const lines = [
    `# Policy: ${policy.title}`,
    `**Status:** ${policy.status.toUpperCase()}  |  **Proposed:** ${policy.proposedAt}`,
    policy.ratifiedAt && `**Ratified:** ${policy.ratifiedAt}`,
    policy.revokedAt && `**Revoked:** ${policy.revokedAt}`,
    '## Scope',
    scope.platformId && `- Platform: ${scope.platformId}`,
    scope.agentId && `- Agent: ${scope.agentId}`,
    `- Action categories: ${scope.actionCategories.join(', ') || 'all'}`,
    '## Approval Levels',
    ...Object.entries(content.approvalLevels).map(([category, level]) => `- \`${category}\`: **${level}**`),
    '## Agent Access',
    ...Object.entries(content.agentAccess).map(
      ([agent, categories]) => `- ${agent}: ${categories.join(', ')}`,
    ),
    '## Pros',
    ...policy.pros.map(pro => `- ${pro}`),
    '## Cons',
    ...policy.cons.map(con => `- ${con}`),
    '## Safest Path',
    policy.safestPath,
  ]
  return lines
    .flatMap(line => line?.split('\n') ?? [])
    .filter(Boolean)
    .join('\n')
}
