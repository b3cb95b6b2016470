/*
 * Decides where skills are looked for: in the public catalogue and the user's own folder, or only
 * in the folder while the catalogue has no address. It also finds a source by its name.
 */
import { hasAddress } from '../../../frame/addresses/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { remoteCatalogSource } from './catalogue.ts'
import { LOCAL_SKILLS_DIR, localFolderSource, misplacedSkills } from './localFolder.ts'
import type { SkillSource } from './source.ts'

export { LOCAL_SKILLS_DIR, type SkillSource }

const SOURCES: readonly SkillSource[] = [remoteCatalogSource, localFolderSource]

/** The sources in which skills are looked for. */
export const configuredSources = (): readonly SkillSource[] =>
  hasAddress('skill-catalogue') ? SOURCES : [localFolderSource]

/** Tells the user where to put skills, as long as there is no public catalogue. */
export function whereSkillsLie(): string | null {
  if (hasAddress('skill-catalogue')) return null
  const place = `There is no public skill catalogue yet: skills come from a folder that you make yourself, ${LOCAL_SKILLS_DIR}. In it, make a folder for each skill, named after its subject, with the guidance as a text file called SKILL.md. Then ask for the skill in the conversation. Agents follow a copy: if you change a skill, ask for it again.`
  // The second part is null if nothing in the folder is misplaced, and then leaves no trailing
  // blank.
  return [place, misplacedSkills()].filter(Boolean).join(' ')
}

/**
 * Knows the catalogue even while it has no address and configuredSources leaves it out. An unknown
 * name fails.
 */
export function sourceNamed(name: string): SkillSource {
  const source = SOURCES.find(({ sourceName }) => sourceName === name)
  if (source) return source
  throw new ExplainedError(`Unknown skill source '${name}'`)
}
