import type { ArtifactMeta } from './write.ts'

export function markdownArtifact(meta: ArtifactMeta, result: string): string {
  return [
    '---',
    `taskId: ${meta.taskId}`,
    `agent: ${meta.agentName}`,
    `agentId: ${meta.agentId}`,
    `createdAt: ${meta.createdAt}`,
    `provider: ${meta.provider}`,
    `model: ${meta.model}`,
    '---',
    '',
    '## Task',
    '',
    meta.taskText,
    '',
    '## Result',
    '',
    result,
  ].join('\n')
}

/** The values before a Markdown file's text, by their names. */
export function parseFrontmatter(text: string): Readonly<Record<string, string>> {
  const pairs = frontmatterLines(text).flatMap(line => {
    const colon = line.indexOf(': ')
    return colon < 0 ? [] : [[line.slice(0, colon).trim(), line.slice(colon + 2).trim()]]
  })
  return Object.fromEntries(pairs)
}

export function frontmatterLines(text: string): string[] {
  const end = text.startsWith('---\n') ? text.indexOf('\n---', 3) : -1
  return end < 0 ? [] : text.slice(4, end).split('\n')
}

/** The first line of what was asked, as lists show it. */
export const extractTaskText = (content: string): string =>
  /## Task\n\n(.+)/.exec(content)?.[1]?.slice(0, 80) ?? '(no task text)'
