import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { BackupResult, WorkspaceProgress } from '../../../contract/index.ts'
import { ExplainedError, forUser } from '../../frame/errors/index.ts'
import { workOnFiles } from '../../frame/fileWork/index.ts'
import { WORKSPACE_DIR } from '../../frame/storage/index.ts'
import { stampOf } from '../../records/artifacts/index.ts'
import { AUTOMATIC_FOLDERS, noteBackup } from './latest.ts'
import { writeDraft } from './unfinished.ts'

export type OnProgress = (progress: WorkspaceProgress) => void
type Written = Extract<BackupResult, { ok: true }>

/** Packs the workspace into one file, while everybody goes on working in it. */
export async function createBackup(destination: string, onProgress: OnProgress): Promise<Written> {
  const order = { root: WORKSPACE_DIR, destination, appVersion: __APP_VERSION__ }
  const written = await writeDraft(destination, draft =>
    workOnFiles('writeArchive', { ...order, draft }, onProgress),
  )
  noteBackup(destination)
  return { ok: true, ...written }
}

const AUTOMATIC = {
  restore: { folder: AUTOMATIC_FOLDERS.restore, kind: 'PreRestore', failed: 'Safety backup failed' },
  move: { folder: AUTOMATIC_FOLDERS.move, kind: 'PreMigration', failed: 'Pre-migration backup failed' },
} as const

/**
 * Makes a backup before something that can't be taken back, and answers its path. Nothing ever deletes such a backup.
 */
export async function createSafetyBackup(
  before: keyof typeof AUTOMATIC,
  onProgress: OnProgress,
): Promise<string> {
  const { folder, kind, failed } = AUTOMATIC[before]
  try {
    mkdirSync(join(homedir(), folder), { recursive: true, mode: 0o700 })
    const { destPath } = await createBackup(join(homedir(), folder, archiveName(kind)), onProgress)
    return destPath
  } catch (error) {
    const sentence = `${failed}: ${forUser(error, `backup before a ${before}`)}`
    throw new ExplainedError(sentence, sentence, { cause: error })
  }
}

export const archiveName = (kind: string): string =>
  `DuvevOV-${kind}-${stampOf(new Date().toISOString())}.zip`
