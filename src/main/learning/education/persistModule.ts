/*
 * Keeps what was read for one module: each page becomes a file in a folder of the agent's own
 * memory, and the module comes back with one source record for each page. persistModule first
 * refuses what can't be kept, then asks moduleDir for the folder, then writes the pages one after
 * another. The checks come before the first write, so a refused module leaves no folder behind. No
 * database is touched here; the caller gets the finished record.
 */
import { createHash } from 'node:crypto'
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import type { CurriculumModule, CurriculumSource } from '../../../contract/index.ts'
import { AGENT_SELF_DIR, makeVaultDir } from '../../agentWork/memory/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { isPlainName } from '../../frame/storage/index.ts'

/** A page that was read for a module. */
export interface FetchedSource extends Pick<CurriculumSource, 'url' | 'provenance_class' | 'source_type'> {
  readonly content: string
}

export type PersistedModule = Omit<CurriculumModule, 'id' | 'curriculum_id' | 'created_at'>

/**
 * The tier may be any number here, because it is checked only at run time. persistModule narrows
 * it to 1 or 3.
 */
export type NewModule = Omit<PersistedModule, 'sources' | 'practice_tier'> & {
  readonly practice_tier: number
}

/** All pages of a curriculum lie below this folder. */
export const curriculumDir = (agentId: string, curriculumId: string): string =>
  join(AGENT_SELF_DIR, agentId, 'curriculum', curriculumId)

export function moduleDir(
  agentId: string,
  curriculumId: string,
  pathLabel: string,
  order: number,
  title: string,
): string {
  // Each run of other characters becomes one hyphen, so "Rate Limits & Quotas" gives
  // "rate-limits-quotas". A title without any ASCII letter or digit shrinks to "-", and then only
  // the path label and the order tell the folders apart.
  const slug = title
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .slice(0, 40)
  const name = `${pathLabel}-${order}-${slug}`
  // The path's name comes from a model, and must not lead out of the folder.
  if (![agentId, curriculumId, name].every(isPlainName)) {
    throw new ExplainedError(`Module '${title}' can't be kept: its path has the name "${pathLabel}".`)
  }
  return join(curriculumDir(agentId, curriculumId), 'modules', name)
}

/** Keeps the pages of a module as they were read. Its records are stored with those of the whole curriculum. */
export async function persistModule(
  agentId: string,
  curriculumId: string,
  module: NewModule,
  fetched: readonly FetchedSource[],
): Promise<PersistedModule> {
  const { title, practice_tier, path_label, module_order } = module
  if (fetched.length === 0) {
    throw new ExplainedError(
      `NO-SOURCE-NO-SHIP: module '${title}' has no stored source — it cannot be persisted. Report the gap instead.`,
    )
  }
  if (practice_tier !== 1 && practice_tier !== 3) {
    throw new ExplainedError(
      `INVALID PRACTICE TIER ${practice_tier} for module '${title}' — tier 2 sandbox is DEFERRED; only 1 (paper) and 3 (supervised real execution) exist in v1.`,
    )
  }
  const folder = moduleDir(agentId, curriculumId, path_label, module_order, title)
  makeVaultDir({ type: 'agent-self', agentId })
  await mkdir(folder, { recursive: true })
  const retrieved_at = new Date().toISOString()
  const sources: CurriculumSource[] = []
  // The text is split off here, so that the record holds only the path and the hash of a page, not
  // the page itself.
  for (const { content, ...source } of fetched) {
    // The list grows with each page, so the files are named source-1.html, source-2.html and so
    // on, in the order in which they were given.
    const local_path = join(folder, `source-${sources.length + 1}.html`)
    await writeFile(local_path, content)
    sources.push({ ...source, retrieved_at, local_path, hash: hashOf(content) })
  }
  return { ...module, practice_tier, sources }
}

/**
 * Both this and writeFile take a string as UTF-8, so the hash also fits the bytes of the stored
 * file.
 */
const hashOf = (content: string) => createHash('sha256').update(content).digest('hex')
