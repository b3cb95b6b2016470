import type { Curriculum, CurriculumModule, CurriculumSource } from '../../../../contract/index.ts'

interface Share<T extends string> {
  readonly name: T
  readonly percentage: number
}

/** One of the ways to learn a subject, with its sources. */
export interface Path {
  readonly label: string
  readonly modules: readonly CurriculumModule[]
  readonly sourceCount: number
  readonly coverage: readonly Share<CurriculumSource['provenance_class']>[]
  readonly types: readonly Share<CurriculumSource['source_type']>[]
  /** Whether this way only teaches facts, and none of its sources shows how the work is done. */
  readonly isReferenceOnly: boolean
}

export function pathsOf({ modules }: Pick<Curriculum, 'modules'>): Path[] {
  const byLabel = Map.groupBy(modules, module => module.path_label)
  return [...byLabel].map(([label, ownModules]) => {
    const sources = ownModules.flatMap(module => module.sources)
    const types = shares(sources.map(source => source.source_type))
    return {
      label,
      modules: ownModules.toSorted((a, b) => a.module_order - b.module_order),
      sourceCount: sources.length,
      coverage: shares(sources.map(source => source.provenance_class)),
      types,
      isReferenceOnly: types.length === 1 && types[0]?.name === 'reference',
    }
  })
}

/** The share of each name, the largest first. Equal shares keep their order. */
const shares = <T extends string>(names: readonly T[]): Share<T>[] =>
  [...Map.groupBy(names, name => name)]
    .map(([name, same]) => ({ name, percentage: Math.round((100 * same.length) / names.length) }))
    .toSorted((a, b) => b.percentage - a.percentage)
