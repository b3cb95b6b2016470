import { createHash } from 'node:crypto'
import type { SkillAudit, SkillDetail, SkillFile, SkillSearchResult } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { withoutHidden } from '../../../frame/text/index.ts'
import { parseFrontmatter } from '../skillText.ts'

/** A place where skills are found and read, and where their safety reviews are looked up. */
export interface SkillSource {
  /** The source's name. It is stored with each skill from it, and is also the name of a folder. */
  readonly sourceName: string
  search(query: string, limit: number, signal?: AbortSignal): Promise<SkillSearchResult[]>
  detail(id: string, atCommit?: string, signal?: AbortSignal): Promise<SkillDetail>
  audits(id: string, signal?: AbortSignal): Promise<SkillAudit[]>
}

export const TIMEOUT_MS = 15_000

/** The path as a part of an address. Names of files can contain signs that have a meaning there. */
export const asPath = (names: string): string => names.split('/').map(encodeURIComponent).join('/')

const { compare } = new Intl.Collator('en')

/** A hash of several files, which doesn't depend on the order in which they were read. */
export function computeFileSetHash(files: readonly SkillFile[]): string {
  const hash = createHash('sha256')
  for (const { path, contents } of files.toSorted((a, b) => compare(a.path, b.path))) {
    hash.update(path).update('\0').update(contents).update('\0')
  }
  return hash.digest('hex')
}

/**
 * The contents of a file: text without hidden signs or, for anything else, its bytes. A picture read as text would be
 * damaged.
 */
export function contentsOf(bytes: Uint8Array): string | Uint8Array {
  try {
    return withoutHidden(new TextDecoder('utf-8', { fatal: true, ignoreBOM: true }).decode(bytes))
  } catch {
    return bytes
  }
}

/** Fails unless a skill has a SKILL.md with some text. Its agent has to follow that. */
export function checkGuidance(id: string, files: readonly SkillFile[]): void {
  const guidance = files.find(({ path }) => path === 'SKILL.md')?.contents
  if (typeof guidance !== 'string' || guidance.includes('\0')) {
    throw new ExplainedError(
      `The skill “${id}” can’t be installed: its SKILL.md isn’t text. Save it as plain text in UTF-8.`,
    )
  }
  if (parseFrontmatter(guidance).body.trim()) return
  throw new ExplainedError(
    `The skill “${id}” can’t be installed: its SKILL.md is empty. Write into it what an agent is to do.`,
  )
}

const MOST_FILES = 500
const MOST_MEGABYTES = 50

/**
 * Fails if a skill is too large. Guidance is small, and nobody should fill the memory with an archive that they call a
 * skill.
 */
export function checkSize(id: string, sizes: readonly number[]): void {
  const megabytes = sizes.reduce((sum, size) => sum + size, 0) / 1_000_000
  if (sizes.length <= MOST_FILES && megabytes <= MOST_MEGABYTES) return
  throw new ExplainedError(
    `The skill “${id}” has ${sizes.length} files of ${Math.ceil(megabytes)} MB. At most ${MOST_FILES} files of ${MOST_MEGABYTES} MB can be installed.`,
  )
}
