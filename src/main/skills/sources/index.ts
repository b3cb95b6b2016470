import { ExplainedError } from '../../errors/index.ts'
import { remoteCatalogSource } from './catalogue.ts'
import { localFolderSource } from './localFolder.ts'
import type { SkillSource } from './source.ts'

export type { SkillSource }

export const configuredSources = (): readonly SkillSource[] => [remoteCatalogSource, localFolderSource]

export function sourceNamed(name: string): SkillSource {
  const source = configuredSources().find(({ sourceName }) => sourceName === name)
  if (source) return source
  throw new ExplainedError(`Unknown skill source '${name}'`)
}
