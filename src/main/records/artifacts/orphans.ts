import { existsSync, readdirSync } from 'node:fs'
import { basename, join } from 'node:path'
import { addEvent } from '../../frame/events/index.ts'
import { DEFAULT_WS_ID, db, getAppPref, setAppPref } from '../../frame/storage/index.ts'
import { moveArtifactToDeleted } from './deleted.ts'
import { ARTIFACTS_DIR, DELETED_ARTIFACTS_DIR, isOurs, stampOf } from './paths.ts'

/** The names of results that the database doesn't know. */
const UNKNOWN_RESULTS = 'unknown_results'

/** The start-up step for files that no task refers to any more. */
export function tidyArtifacts(): void {
  const count = migrateOrphanedArtifactsToDeleted()
  if (count === 0) return
  console.log(`[App] Migrated ${count} orphaned artifact(s) to DeletedArtifacts/`)
  addEvent({
    workspaceId: DEFAULT_WS_ID,
    type: 'ArtifactsMoved',
    payload: { files: `${count} file${count > 1 ? 's' : ''}`, folder: DELETED_ARTIFACTS_DIR },
  })
}

/** Moves artifacts of ours aside to which no task refers, and answers their number. */
export function migrateOrphanedArtifactsToDeleted(): number {
  // As one text: a row for each of them takes several times as long.
  const paths = db.get<{ list: string }>(
    'SELECT json_group_array(artifact_path) AS list FROM tasks WHERE artifact_path IS NOT NULL',
  )
  const used = new Set<string>(JSON.parse(paths?.list ?? '[]'))
  const unused = walkFilesRecursive(ARTIFACTS_DIR).filter(path => isOurs(basename(path)) && !used.has(path))
  if (unused.length === 0) return 0
  const unknown = unknownResults(unused.map(path => basename(path)))
  return unused.filter(path => !unknown.has(basename(path)) && isMovedAside(path)).length
}

/**
 * Results that are newer than every task. An older copy of the database was put back then, and they may be all that is
 * left of the work since. Their names are kept, or they would count as orphans as soon as there is a new task.
 */
function unknownResults(names: readonly string[]): ReadonlySet<string> {
  const newest = db.get<{ time: string | null }>(
    'SELECT max(coalesce(started_at, created_at)) AS time FROM tasks',
  )
  const end = stampOf(newest?.time ?? '')
  const remembered = new Set<string>(JSON.parse(getAppPref(UNKNOWN_RESULTS) ?? '[]'))
  const unknown = names.filter(name => remembered.has(name) || name > end)
  setAppPref(UNKNOWN_RESULTS, JSON.stringify(unknown))
  return new Set(unknown)
}

export function walkFilesRecursive(folder: string): string[] {
  if (!existsSync(folder)) return []
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => !entry.isDirectory())
    .map(entry => join(entry.parentPath, entry.name))
}

/** Whether the file was moved. One that can't be moved stays until the next start. */
function isMovedAside(path: string): boolean {
  try {
    moveArtifactToDeleted(path)
    return true
  } catch {
    return false
  }
}
