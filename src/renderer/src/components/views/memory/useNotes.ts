import { useEffect } from 'react'
import type { NoteSummary } from '../../../../../contract/index.ts'
import { useRequest } from '../../../../shared/index.ts'
import { useRefresh } from '../../../lib/useRefresh.ts'
import { useRecords } from '../../records/useRecords.ts'
import { usableProviders } from '../telemetry/dispatch/send.ts'

/** The notes of all agents and projects, the newest first. */
export function useNotes() {
  const projectId = useRecords().context.value?.projectId ?? null
  const reading = useRequest(() => readNotes(projectId), [projectId])
  // Counting the notes is quick, while reading them all takes a while.
  useRefresh(async () => {
    const stats = await readStats()
    // The counts change when a note is added, changed or deleted, or when a result becomes one.
    if (JSON.stringify(stats) !== JSON.stringify(reading.value?.stats)) await reading.again()
  }, 5)
  return reading
}

export type Notes = Awaited<ReturnType<typeof readNotes>>

async function readNotes(projectId: string | null) {
  const { memoryVault, projects } = window.tavik
  const stats = await readStats()
  const [notes, all] = await Promise.all([memoryVault.listNotes(), projects.list({ includeArchived: true })])
  const project = all.find(({ id, archived }) => id === projectId && !archived)
  return { project, projectNames: new Map(all.map(({ id, name }) => [id, name])), notes, stats }
}

/** The counts, and what keeps results that wait from becoming notes. */
async function readStats() {
  const stats = await window.tavik.memoryVault.getStats()
  return {
    ...stats,
    hindrance: stats.stagingCount > 0 ? ((await whatIsMissing()) ?? stats.failure) : undefined,
  }
}

/** What the memory manager needs before it can write notes; null if nothing is missing. */
async function whatIsMissing(): Promise<string | null> {
  if (!(await window.tavik.memoryManager.getConfig())?.onboardingComplete) {
    return 'Set up the memory manager in Settings → Memory first.'
  }
  return (await usableProviders()).length > 0 ? null : 'Add a provider in Settings → Providers first.'
}

/** The note to which a link leads. Links contain the name of a note's file, or its title. */
export const linkedNote = (notes: readonly NoteSummary[], link: string): NoteSummary | undefined =>
  notes.find(({ id, title }) => id.split('/').at(-1) === link || title === link)

/**
 * Searches the notes. Until there is a result, the last one stays with its query, so that nothing flickers while one
 * types.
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
