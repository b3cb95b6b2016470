import { existsSync, readdirSync, readFileSync } from 'node:fs'
import { homedir } from 'node:os'
import { dirname, join } from 'node:path'
import { workOnFiles } from '../../frame/fileWork/index.ts'
import { replaceFile, WORKSPACE_DIR, writeWhenRoom } from '../../frame/storage/index.ts'
import { formerRoot } from '../arrival/index.ts'

/**
 * The file that says where the last backup was saved. The database may be damaged when a backup is needed, so it isn't
 * kept there.
 */
const PLACE = join(WORKSPACE_DIR, 'config', 'backups.txt')

export const AUTOMATIC_FOLDERS = { restore: 'DuvevOV-Safety-Backups', move: 'DuvevOV-Backups' } as const

export function noteBackup(archive: string): void {
  writeWhenRoom('where the last backup was saved', () => replaceFile(PLACE, dirname(archive)))
}

export interface FoundBackup {
  readonly archive: string
  readonly madeAt: Date
}

/** The newest backup of this workspace, looked for where backups have been saved so far. */
export async function latestBackup(): Promise<FoundBackup | undefined> {
  const automatic = Object.values(AUTOMATIC_FOLDERS).map(name => join(homedir(), name))
  const last = existsSync(PLACE) ? [readFileSync(PLACE, 'utf8')] : []
  const found = await Promise.all([...new Set([...last, ...automatic])].flatMap(archivesIn).map(lookInto))
  return found.filter(each => each !== undefined).toSorted((a, b) => +b.madeAt - +a.madeAt)[0]
}

function archivesIn(folder: string): string[] {
  if (!existsSync(folder)) return []
  try {
    return readdirSync(folder)
      .filter(name => name.endsWith('.zip'))
      .map(name => join(folder, name))
  } catch (error) {
    // The other folders may still have one, and the user can choose it by hand.
    console.warn(`[Backup] ${folder} can't be searched for backups:`, error)
    return []
  }
}

/** What a backup says of itself. Nothing if it belongs to another workspace or can't be read. */
async function lookInto(archive: string): Promise<FoundBackup | undefined> {
  const manifest = await workOnFiles('readManifest', archive).catch(() => null)
  const isOurs =
    manifest && [WORKSPACE_DIR, formerRoot(WORKSPACE_DIR)].includes(manifest.originalWorkspacePath)
  return isOurs ? { archive, madeAt: new Date(manifest.timestamp) } : undefined
}
