import { readdirSync, readFileSync, renameSync, rmSync } from 'node:fs'
import { basename, join } from 'node:path'
import type { MemoryScope } from '../../../../contract/index.ts'
import { patiently } from '../../../frame/storage/index.ts'
import { stampOf } from '../../../records/artifacts/index.ts'
import { ARCHIVE_DIR, ensureMemoryDirs, STAGING_DIR } from './folders.ts'
import { writeNewFile } from './newFile.ts'

/** The raw result of a finished task, before the memory manager has made a note of it. */
export interface StagingNote {
  readonly taskId: string
  readonly agentName: string
  readonly agentId: string
  readonly taskText: string
  readonly result: string
  /** The model provider's name, or "platform:" and the id of the connected service. */
  readonly provider: string
  /** The provider that the user chose for the task by hand. */
  readonly providerId?: string
  /** Whether a model on this computer has done the task. Absent in notes of earlier versions. */
  readonly isLocal?: boolean
  readonly createdAt: string
  readonly scope: MemoryScope
}

/** Stands in the names of a task's files. */
const shortId = (taskId: string) => taskId.slice(0, 8)

export function writeStagingNote(note: StagingNote): string {
  ensureMemoryDirs()
  const { taskId, agentName, agentId, taskText, result, provider, createdAt, scope } = note
  const { providerId, isLocal } = note
  const fields = { taskId, agentName, agentId, taskText, result, provider, providerId, isLocal }
  return writeNewFile(
    STAGING_DIR,
    `${stampOf(createdAt)}_${shortId(taskId)}`,
    '.json',
    JSON.stringify({ ...fields, createdAt, scope }, null, 2),
  )
}

/** The results that wait for the memory manager. */
export const listStagingNotes = () => notesIn(STAGING_DIR)

/** The results in a folder, of these tasks or of all. Files that can't be read are left where they are. */
function notesIn(folder: string, taskIds?: readonly string[]): { path: string; note: StagingNote }[] {
  ensureMemoryDirs()
  const wanted = taskIds && new Set(taskIds.map(shortId))
  const isWanted = (name: string) => !wanted || wanted.has(shortId(name.split(/[_.]/)[1] ?? ''))
  const names = readdirSync(folder).filter(name => name.endsWith('.json') && isWanted(name))
  return names.flatMap(name => {
    const path = join(folder, name)
    try {
      return { path, note: JSON.parse(readFileSync(path, 'utf8')) }
    } catch {
      return []
    }
  })
}

/**
 * Removes the results of these tasks, whether they still wait or are notes already. The tasks are gone, so this never
 * fails.
 */
export function removeStagingNotes(taskIds: readonly string[]): void {
  const removed = new Set(taskIds)
  for (const folder of [STAGING_DIR, ARCHIVE_DIR]) {
    try {
      for (const { path, note } of notesIn(folder, taskIds)) {
        if (removed.has(note.taskId)) patiently(() => rmSync(path, { force: true }))
      }
    } catch (error) {
      console.warn('[Memory] The result of a deleted task is still there:', error)
    }
  }
}

export function archiveStagingNote(path: string): void {
  ensureMemoryDirs()
  patiently(() => renameSync(path, join(ARCHIVE_DIR, basename(path))))
}
