import { CORE_SCHEMA, dump, load } from 'js-yaml'
import { firstPart } from '../../frame/text/index.ts'
import type { ArtifactMeta } from './write.ts'

/** The head of a Markdown file. Values such as “Ops: Invoices” are quoted, so that other programs can read it. */
export const frontmatter = (values: Readonly<Record<string, string | readonly string[]>>): string =>
  `---\n${dump(values, { schema: CORE_SCHEMA, lineWidth: -1 })}---\n`

export function markdownArtifact(meta: ArtifactMeta, result: string): string {
  const { taskId, agentName: agent, agentId, createdAt, provider, model } = meta
  return [
    frontmatter({ taskId, agent, agentId, createdAt, provider, model }),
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
    return colon < 0 ? [] : [[line.slice(0, colon).trim(), unquotedValue(line.slice(colon + 2))]]
  })
  return Object.fromEntries(pairs)
}

const QUOTED = /^(?:'(?:[^']|'')*'|"(?:[^"\\]|\\.)*")$/

/** A value of the head, without its quotes. Earlier versions and other programs write none. */
export function unquotedValue(written: string): string {
  const value = written.trim()
  return QUOTED.test(value) ? String(load(value)) : value
}

export function frontmatterLines(text: string): string[] {
  const end = text.startsWith('---\n') ? text.indexOf('\n---', 3) : -1
  return end < 0 ? [] : text.slice(4, end).split('\n')
}

/** The first line of what was asked, as lists show it. */
export const extractTaskText = (content: string): string =>
  firstPart(/## Task\n\n(.+)/.exec(content)?.[1] ?? '(no task text)', 80)
