/*
 * Turns a policy into Markdown by building a list of lines, some of which may be null or hold
 * several lines, and cleaning the list up at the end.
 */
import type { Policy } from '../../../contract/index.ts'

const ASKING_TOO = ', even those whose access asks for approval'

/** A policy as Markdown, without blank lines. */
export function renderPolicyMarkdown(policy: Policy): string {
  const { scope, content } = policy
  // One 'auto' level is enough to add the remark on agents, and only if the scope names no agent.
  const isAuto = Object.values(content.approvalLevels).includes('auto')
  const lines = [
    `# Policy: ${policy.title}`,
    `**Status:** ${policy.status.toUpperCase()}  |  **Proposed:** ${policy.proposedAt}`,
    policy.ratifiedAt && `**Ratified:** ${policy.ratifiedAt}`,
    policy.revokedAt && `**Revoked:** ${policy.revokedAt}`,
    '## Scope',
    `- Platform: ${scope.platformId || 'all'}`,
    '- Accounts: all that are or will be connected there',
    scope.agentId ? `- Agent: ${scope.agentId}` : `- Agents: all${isAuto ? ASKING_TOO : ''}`,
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
  // A missing date gives null and adds nothing. Texts are split at line breaks and empty pieces
  // dropped: 'Ask.\n\nAlways.' becomes two lines.
  return lines
    .flatMap(line => line?.split('\n') ?? [])
    .filter(Boolean)
    .join('\n')
}
