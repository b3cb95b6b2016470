/*
 * Builds the Markdown text of two kinds of note: one about a task's result and one that corrects
 * an earlier note. Both builders put a front matter block first, add titled sections and join the
 * lines at the end. Nothing is written to disk here; callers get a string.
 */
import type { MemoryScope } from '../../../../contract/index.ts'
import { oneLine } from '../../../frame/storage/index.ts'
import { frontmatter } from '../../../records/artifacts/index.ts'

/** Stands in place of a task's id if the user has written the note. */
export const BY_USER = 'manual'

export interface VaultNote {
  readonly taskId: string
  readonly agentName: string
  readonly taskText: string
  /**
   * Goes in brackets before the summary, as in "(Only text) The mail was sent."; an empty one adds
   * nothing.
   */
  readonly mark?: string
  readonly summary: string
  readonly keyFacts: readonly string[]
  readonly tags: readonly string[]
  /** The titles of connected notes. */
  readonly connections: readonly string[]
  readonly managerName: string
  readonly createdAt: string
  readonly scope?: MemoryScope
}

export interface CorrectionNote {
  /** The note that is no longer true. */
  readonly originalFilePath: string | null
  readonly taskId: string
  readonly agentName: string
  readonly taskText: string
  /**
   * Null and an empty string both end up as "(no reason provided)".
   */
  readonly reason: string | null
  readonly outcomeType: 'revision' | 'quality_rejection'
  readonly managerName: string
  readonly scope?: MemoryScope
}

export function vaultNoteText(note: VaultNote): string {
  const { taskText, mark, summary, keyFacts, tags, connections } = note
  return [
    headOf(note, note.createdAt, {}, tags),
    ...section('Task', taskText),
    ...section('Summary', mark ? `(${mark}) ${summary}` : summary),
    ...section('Key Facts', ...list(keyFacts, 'none extracted')),
    ...section('Connections', ...list(connections.map(linkTo), 'no connections yet')),
    '## Tags',
    '',
    tags.map(tag => `#${oneLine(tag)}`).join('  '),
  ].join('\n')
}

/** The text of a note that corrects another. `superseded` is that one's file name. */
export function correctionNoteText(
  note: CorrectionNote,
  createdAt: string,
  superseded: string | null,
): string {
  const { outcomeType, taskText, reason } = note
  const isRevision = outcomeType === 'revision'
  // The key is written even if no file is superseded, with a sentence as its value.
  const more = { outcomeType, supersedes: superseded ?? '(none — task was not staged)' }
  return [
    headOf(note, createdAt, more, ['correction', isRevision ? 'revision' : 'quality-rejection']),
    ...section('Original Task', taskText),
    ...section(
      'Correction Type',
      isRevision
        ? 'Revised — user requested a different approach.'
        : 'Flagged as incorrect — output did not meet quality expectations.',
    ),
    ...section('Reason', reason || '(no reason provided)'),
    ...(superseded ? ['## Supersedes', '', linkTo(superseded.replace(/\.md$/, ''))] : ['']),
  ].join('\n')
}

/**
 * Names and tags are folded to one line, so a line break inside a name can't start a key of its
 * own. `more` is spread after the fixed keys and would win over one of the same name.
 */
const headOf = (
  { taskId, agentName, managerName, scope }: VaultNote | CorrectionNote,
  createdAt: string,
  more: Readonly<Record<string, string>>,
  tags: readonly string[],
): string =>
  frontmatter({
    taskId,
    agent: oneLine(agentName),
    processedBy: oneLine(managerName),
    createdAt,
    scope: scope?.type ?? 'default',
    ...more,
    tags: tags.map(oneLine),
  })

/**
 * The empty last line keeps a blank line between this section and the next heading once the lines
 * are joined.
 */
const section = (title: string, ...lines: string[]) => [`## ${title}`, '', ...lines, '']

/**
 * An empty list still gives one bullet, so its section never stands without content.
 */
const list = (entries: readonly string[], none: string) =>
  entries.length > 0 ? entries.map(entry => `- ${oneLine(entry)}`) : [`- (${none})`]

const linkTo = (title: string) => `[[${title}]]`
