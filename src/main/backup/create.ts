import { mkdirSync } from 'node:fs'
import { homedir } from 'node:os'
import { join } from 'node:path'
import type { BackupResult, WorkspaceProgress } from '../../contract/index.ts'
import { stampOf } from '../artifacts/index.ts'
import { workOnFiles } from '../fileWork/index.ts'
import { WORKSPACE_DIR } from '../storage/index.ts'
import { writeDraft } from './unfinished.ts'

export type OnProgress = (progress: WorkspaceProgress) => void
type Written = Extract<BackupResult, { ok: true }>

/** Packs the workspace into one file, while everybody goes on working in it. */
export async function createBackup(destination: string, onProgress: OnProgress): Promise<Written> {
  const written = await writeDraft(destination, draft =>
    workOnFiles(
      'writeArchive',
      { root: WORKSPACE_DIR, destination, draft, appVersion: __APP_VERSION__ },
      onProgress,
    ),
  )
  return { ok: true, ...written }
}

/** One that nobody asked for, before something that can't be taken back. Nothing ever deletes it. */
export async function createSafetyBackup(
  folder: string,
  name: string,
  onProgress: OnProgress,
): Promise<string> {
  const path = join(homedir(), folder)
  mkdirSync(path, { recursive: true, mode: 0o700 })
  const { destPath } = await createBackup(join(path, archiveName(name)), onProgress)
  return destPath
}

export const archiveName = (kind: string): string =>
  `DuvevOV-${kind}-${stampOf(new Date().toISOString())}.zip`
