/*
 * Answers the messages about memory notes: flagging and revising results, and listing, searching,
 * reading, writing and deleting notes. Handlers that go through many notes first await
 * `readNotesAhead`, and only then ask for the result. Paths that a page sends go through
 * `existingNote` before a note is read or deleted, so nothing outside the memory folder is
 * reached.
 */
import { existsSync, statSync } from 'node:fs'
import { resolve, sep } from 'node:path'
import { shell } from 'electron'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { handle, handleOk, handleOr } from '../../../frame/messages/index.ts'
import { getMemoryManagerConfig } from '../../../frame/settings/index.ts'
import { realPathInside, sessionLog } from '../../../frame/storage/index.ts'
import { alsoPurge } from '../../../records/tasks/index.ts'
import { flagTaskIncorrect, writeRevisionNote } from './corrections.ts'
import { ensureMemoryDirs, MEMORY_DIR, resolveScopeForProject } from './folders.ts'
import { whyNoNote, whyNotKept } from './processor.ts'
import { recallMemory } from './recall.ts'
import { removeStagingNotes } from './staging.ts'
import { getMemoryStats, NO_STATS } from './stats.ts'
import {
  deleteVaultNote,
  listVaultNotes,
  readNotesAhead,
  readVaultNote,
  searchNearNotes,
  searchNotes,
  writeManualNote,
} from './vault.ts'

export function registerMemoryNoteHandlers(): void {
  alsoPurge(removeStagingNotes)
  handleOk('tasks:flagIncorrect', flagTaskIncorrect)
  handleOk('memory:writeRevision', revision => ({ filePath: writeRevisionNote(revision) }))

  handleOr(
    'memory:listVault',
    () => [],
    async (limit, scope) => {
      await readNotesAhead()
      return listVaultNotes(limit ?? undefined, scope ?? undefined)
    },
  )
  handle('memory:listNotes', async () => {
    await readNotesAhead()
    // The searched text is taken out of each note, so that the page gets only the rest.
    return searchNotes().map(({ text, ...note }) => note)
  })
  handle('memory:findNotes', async query => {
    await readNotesAhead()
    const found = searchNotes(query)
    // Near matches are only looked for when the exact search finds nothing, and `isNear` tells the
    // page which kind it got.
    const isNear = found.length === 0
    return { paths: (isNear ? searchNearNotes(query) : found).map(note => note.filePath), isNear }
  })
  handle('memory:readNote', path => readVaultNote(existingNote(path)))
  handleOk('memory:deleteNote', path => {
    // Deleting a note that is already gone succeeds. This has to be asked first, since
    // `existingNote` throws for a missing file.
    if (!isGone(path)) deleteVaultNote(existingNote(path))
  })
  handle('memory:recall', async (query, max, scope) => {
    await readNotesAhead()
    return recallMemory(query, max ?? undefined, scope ?? undefined)
  })
  handleOr(
    'memory:getStats',
    () => ({ ...NO_STATS, loss: whyNotKept() }),
    async () => ({ ...(await getMemoryStats()), failure: whyNoNote(), loss: whyNotKept() }),
  )
  handleOk('memory:writeManual', ({ text, agentName = 'Unknown', projectId }) => {
    const { agentName: managerName } = getMemoryManagerConfig()
    const scope = resolveScopeForProject(projectId)
    const filePath = writeManualNote({ text, agentName, managerName, scope })
    sessionLog('MEMORY_MANUAL_NOTE', { agent: agentName })
    return { filePath }
  })
  handle('memory:openFolder', async (): Promise<true> => {
    ensureMemoryDirs()
    // Electron's `openPath` doesn't reject on failure but resolves to a message, which is empty on
    // success.
    const failure = await shell.openPath(MEMORY_DIR)
    if (failure) throw new ExplainedError(`The folder ${MEMORY_DIR} could not be opened: ${failure}`)
    return true
  })
}

/** The path of a note that a page has named. Fails if the path leads to anything else. */
function existingNote(path: string): string {
  const file = realPathInside(MEMORY_DIR, path)
  // A folder inside the memory folder has an acceptable path too, so it takes `isFile` to refuse
  // it.
  if (!file || !statSync(file).isFile()) throw new ExplainedError('Note not found')
  return file
}

/** Whether a note has been deleted already, perhaps in another program. */
const isGone = (path: string) => !existsSync(path) && resolve(path).startsWith(MEMORY_DIR + sep)
