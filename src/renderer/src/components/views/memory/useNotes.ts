import { useEffect } from 'react'
import type { NoteSummary } from '../../../../../contract/index.ts'
import { useRequest } from '../../../../shared/index.ts'
import { useRefresh } from '../../../lib/useRefresh.ts'
import { useRecords } from '../../records/useRecords.ts'

/** The notes of all agents and projects, the newest first. */
export function useNotes() {
  const projectId = useRecords().context.value?.projectId ?? null
  const reading = useRequest(() => readNotes(projectId), [projectId])
  // Reading them all takes a while, counting them doesn't.
  useRefresh(async () => {
    const stats = await window.tavik.memoryVault.getStats()
    // They differ as soon as a note comes, changes or goes, or a result has been made one.
    if (JSON.stringify(stats) !== JSON.stringify(reading.value?.stats)) await reading.again()
  }, 5)
  return reading
}

async function readNotes(projectId: string | null) {
  const { memoryVault, projects } = window.tavik
  const stats = await memoryVault.getStats()
  const [notes, all] = await Promise.all([memoryVault.listNotes(), projects.list()])
  return { project: all.find(({ id }) => id === projectId), notes, stats }
}

/** The note that a link in double brackets means: notes name each other by file or by title. */
export const linkedNote = (notes: readonly NoteSummary[], link: string): NoteSummary | undefined =>
  notes.find(({ id, title }) => id.split('/').at(-1) === link || title === link)

/**
 * What is looked for, and those of the notes that have it. Until they are known it is what was looked for before, so
 * that nothing flickers while one types.
 */
export function useSearch(query: string, notes: readonly NoteSummary[]) {
  const { value, error, again } = useRequest(async () => {
    if (!query) return { query, found: notes }
    const { paths, isNear } = await window.tavik.memoryVault.findNotes(query)
    const noteAt = new Map(notes.map(note => [note.filePath, note]))
    return { query, found: paths.flatMap(path => noteAt.get(path) ?? []), isNear }
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: what the question depends on
  useEffect(() => void again(), [query, notes, again])
  return { query: value?.query ?? '', found: value?.found, isNear: value?.isNear, error }
}
