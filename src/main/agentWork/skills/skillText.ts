import { FAILSAFE_SCHEMA, load } from 'js-yaml'
import { normalizeLineEndings } from '../../frame/storage/index.ts'
import { firstPart, withoutHidden } from '../../frame/text/index.ts'

export interface SkillText {
  readonly name?: string
  readonly description?: string
  /** In a skill that HR has written: the words and phrases by which a task is known to need it. */
  readonly subject?: string
  /** The guidance itself. */
  readonly body: string
}

/** Stands between the words and phrases of a subject. */
export const BETWEEN_TOPICS = ' · '

const FRONTMATTER = /^---\n([\s\S]*?)\n---[ \t]*(?:\n|$)/

/** Reads a SKILL.md, whatever program has written it. */
export function parseFrontmatter(markdown: string): SkillText {
  const text = normalizeLineEndings(withoutHidden(markdown).replace(/^\uFEFF/, ''))
  const [whole, header] = FRONTMATTER.exec(text) ?? []
  if (whole === undefined || header === undefined) return { body: text }
  const fields = fieldsOf(header)
  const field = (name: string) => (typeof fields[name] === 'string' ? fields[name].trim() : undefined)
  return {
    name: field('name'),
    description: field('description'),
    subject: field('subject'),
    body: text.slice(whole.length).trim(),
  }
}

/**
 * The fields of a skill's head. Many descriptions contain a colon and so aren't valid YAML; then each value is the rest
 * of its line.
 */
function fieldsOf(header: string): Readonly<Record<string, unknown>> {
  try {
    return Object(load(header, { schema: FAILSAFE_SCHEMA }))
  } catch {
    const lines = header.matchAll(/^(\w+):(.*)$/gm)
    return Object.fromEntries([...lines].map(([, name, value = '']) => [name, unquoted(value.trim())]))
  }
}

const unquoted = (value: string) => value.replace(/^(["'])(.*)\1$/, '$2')

const EXCERPT = 300
const HEADINGS = 5

/** What a skill tells its agent to do, in one line. */
export function deriveInstructionSummary(markdown: string): string {
  const body = parseFrontmatter(markdown).body.trim()
  const headings = [...body.matchAll(/^#{1,4}[ \t]+(.*)$/gm)]
    .slice(0, HEADINGS)
    .map(([, text = '']) => text.trim())
  const plain = body
    .replace(/^#{1,6}[ \t].*$/gm, ' ')
    .replace(/```[a-z]*\n?/g, ' ')
    .replace(/[*_>`|-]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()
  const excerpt = plain.length > EXCERPT ? `${firstPart(plain, EXCERPT)}…` : plain
  return headings.length > 0 ? `${excerpt} [sections: ${headings.join(' · ')}]` : excerpt
}

/** The line with which a graduate ends what it writes, for its user alone. */
const SCOPE_LINE = /\n*(?:^[ \t>*_`-]*)?◆ SCOPE:[^<\n]*/gm

/** A text without what its agent says of its own learning. Others would read that as a part of it. */
export const withoutScope = (text: string): string =>
  text.includes('◆ SCOPE:') ? text.replace(SCOPE_LINE, '').trim() : text
