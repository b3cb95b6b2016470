import { existsSync, readdirSync } from 'node:fs'
import { join } from 'node:path'
import { db } from '../storage/index.ts'
import { moveArtifactToDeleted } from './deleted.ts'
import { ARTIFACTS_DIR, artifactFile } from './paths.ts'

/** The start-up step for files that no task refers to any more. */
export function tidyArtifacts(): void {
  updateArtifactPaths()
  const count = migrateOrphanedArtifactsToDeleted()
  if (count > 0) console.log(`[App] Migrated ${count} orphaned artifact(s) to DeletedArtifacts/`)
}

/** The tasks of a moved or restored workspace name their artifacts by the former place. */
function updateArtifactPaths(): void {
  db.transaction(() => {
    for (const { id, path } of storedPaths()) {
      const here = placeHere(path)
      if (here !== path && artifactFile(here)) {
        db.run('UPDATE tasks SET artifact_path = ? WHERE id = ?', [here, id])
      }
    }
  })
}

/** Answers the number of artifacts that were moved. */
export function migrateOrphanedArtifactsToDeleted(): number {
  const kept = new Set(storedPaths().map(({ path }) => path))
  const orphans = walkFilesRecursive(ARTIFACTS_DIR).filter(path => !path.endsWith('.json') && !kept.has(path))
  return orphans.filter(isMovedAside).length
}

export function walkFilesRecursive(folder: string): string[] {
  if (!existsSync(folder)) return []
  return readdirSync(folder, { recursive: true, withFileTypes: true })
    .filter(entry => !entry.isDirectory())
    .map(entry => join(entry.parentPath, entry.name))
}

const storedPaths = () =>
  db.all<{ id: string; path: string }>(
    'SELECT id, artifact_path AS path FROM tasks WHERE artifact_path IS NOT NULL',
  )

/** The same place below the running workspace, whichever system's paths the other one had. */
function placeHere(path: string): string {
  const [, below] = /^.*[\\/]workspace[\\/]artifacts[\\/](.+)$/.exec(path) ?? []
  return below ? join(ARTIFACTS_DIR, ...below.split(/[\\/]/)) : path
}

/** One that can't be moved stays until the next start. */
function isMovedAside(path: string): boolean {
  try {
    moveArtifactToDeleted(path)
    return true
  } catch {
    return false
  }
}
