import type { MemoryScope, VaultNoteSummary } from '../../../../../contract/index.ts'
import { useRequest } from '../../../../shared/index.ts'
import { useRecords } from '../../layout/records.ts'
import { useRefresh } from '../useRefresh.ts'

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

/** Letters as a search compares them: "Öztürk" is "ozturk". */
const fold = (text: string) => text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase()

/** Every word of the query has to occur in what a list knows of the note. */
export function matches({ title, agentName, tags, preview }: VaultNoteSummary, query: string): boolean {
  const known = fold([title, agentName, ...tags, preview].join('\n'))
  return fold(query)
    .split(/\s+/)
    .every(word => known.includes(word))
}
