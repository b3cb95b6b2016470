import { useEffect } from 'react'
import type { MemoryScope, VaultNoteSummary } from '../../../../../contract/index.ts'
import { useRequest } from '../../../../shared/index.ts'
import { useRefresh } from '../../../lib/useRefresh.ts'
import { useRecords } from '../../records/useRecords.ts'

/** So many of the newest in each folder. */
const MOST = 1000

export interface Note extends VaultNoteSummary {
  /** Filed under the active project, and not in the vault that all share. */
  readonly ofProject: boolean
}

/** The notes that the user works with: everybody's, and those of the active project. */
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
  const project = projectId === null ? undefined : (await projects.list()).find(({ id }) => id === projectId)
  const stats = await memoryVault.getStats()
  const [shared, own] = await Promise.all([
    memoryVault.listVault(MOST),
    project ? memoryVault.listVault(MOST, scopeOf(project)) : [],
  ])
  const isCut = shared.length === MOST || own.length === MOST
  return { project, notes: mergeNotes(shared, own), isCut, stats }
}

const scopeOf = ({ id, clientId }: { id: string; clientId: string | null }): MemoryScope =>
  clientId ? { type: 'client', clientId, projectId: id } : { type: 'personal', projectId: id }

/** The newest first. Two folders can hold the same file name, but an id has to name one note. */
export function mergeNotes(shared: readonly VaultNoteSummary[], own: readonly VaultNoteSummary[]): Note[] {
  const taken = new Set(shared.map(({ id }) => id))
  return [
    ...shared.map(note => ({ ...note, ofProject: false })),
    ...own.map(note => ({
      ...note,
      id: taken.has(note.id) ? `project/${note.id}` : note.id,
      ofProject: true,
    })),
  ].sort((a, b) => (a.createdAt < b.createdAt ? 1 : -1))
}

/** The note that a link in double brackets means: notes name each other by file or by title. */
export const linkedNote = (notes: readonly Note[], link: string): Note | undefined =>
  notes.find(({ id, title }) => id.replace(/^project\//, '') === link || title === link)

/** The paths of the notes that have a word anywhere in their text, by the word. */
type FullText = ReadonlyMap<string, ReadonlySet<string>>

/**
 * What is looked for, with what whole notes say to it: a list knows only how they begin. Until that is known it is
 * what was looked for before, so that nothing flickers while one types.
 */
export function useSearch(query: string, project: Parameters<typeof scopeOf>[0] | undefined) {
  const { value, error, again } = useRequest(async () => {
    const found = wordsIn(query).map(async word => [word, await notesWith(word, project)] as const)
    return { query, fullText: new Map(await Promise.all(found)) as FullText }
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: what the question depends on
  useEffect(() => void again(), [query, project?.id, again])
  return { ...(value ?? { query: '', fullText: undefined }), error }
}

async function notesWith(word: string, project: Parameters<typeof scopeOf>[0] | undefined) {
  const { recall } = window.tavik.memoryVault
  const hits = await Promise.all([recall(word, MOST), project ? recall(word, MOST, scopeOf(project)) : []])
  return new Set(hits.flat().map(({ filePath }) => filePath))
}

/** Letters as a search compares them: "Öztürk" is "ozturk". */
const fold = (text: string) => text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase()

const wordsIn = (query: string) => fold(query).split(/\s+/).filter(Boolean)

/** Every word of the query has to occur in the note. */
export function matches(note: VaultNoteSummary, query: string, fullText?: FullText): boolean {
  const { title, agentName, tags, preview, filePath } = note
  const known = fold([title, agentName, ...tags, preview].join('\n'))
  return wordsIn(query).every(word => known.includes(word) || fullText?.get(word)?.has(filePath))
}
