import { rm } from 'node:fs/promises'
import type { RestoredWorkspace, RestoreResult } from '../../../contract/index.ts'
import { ExplainedError, forUser } from '../../frame/errors/index.ts'
import { workOnFiles } from '../../frame/fileWork/index.ts'
import { broadcastToRenderer } from '../../frame/messages/index.ts'
import { WORKSPACE_DIR, withPatience } from '../../frame/storage/index.ts'
import { doAlone, expectAlone, standStill, workUnderWay } from '../../frame/work/index.ts'
import { planRestore, restoredFolder } from '../arrival/index.ts'
import { createSafetyBackup, type OnProgress } from '../backup/index.ts'
import { expectNoneInside } from '../workspaces/index.ts'

const NO_BACKUP = 'Not a valid DuvevOV backup file — manifest missing or unrecognized.'

let restored: RestoredWorkspace | null = null

/** The restored workspace that waits for the next start, if there is one. */
export const restoredWorkspace = (): RestoredWorkspace | null => restored

/** Readies a backup to take the place of this workspace at the next start. */
export async function restoreBackup(archive: string, onProgress: OnProgress): Promise<RestoreResult> {
  expectQuiet()
  const run = async (): Promise<RestoreResult> => {
    const tell = (
      phase: 'scanning' | 'archiving' | 'verifying',
      current: number,
      total: number,
      message: string,
    ) => onProgress({ phase, current, total, message })
    tell('scanning', 0, 0, 'Reading backup manifest…')
    const manifest = await workOnFiles('readManifest', archive)
    if (!manifest) return { ok: false, error: NO_BACKUP }

    tell('scanning', 0, 1, 'Creating safety backup of current workspace…')
    const implicitBackupPath = await createSafetyBackup('restore', progress =>
      onProgress({ ...progress, message: `Safety backup: ${progress.message}` }),
    )
    const known = { manifest, implicitBackupPath }

    const { fileCount } = manifest
    tell('archiving', 0, fileCount, 'Extracting backup to temporary location…')
    const name = `restore-${Date.now()}`
    const folder = restoredFolder(WORKSPACE_DIR, name)
    try {
      await workOnFiles('unpackBackup', { archive, folder, fileCount }, onProgress).catch(explainUnpacking)
      tell('verifying', 0, 1, 'Swapping workspace…')
      planRestore(WORKSPACE_DIR, name)
    } catch (error) {
      await withPatience(() => rm(folder, { recursive: true, force: true })).catch(() => {})
      return { ok: false, ...known, error: forUser(error, 'workspace:restoreExecute') }
    }
    standStill('The restored workspace')
    restored = { safetyBackup: implicitBackupPath }
    broadcastToRenderer('workspace:restored', restored)
    tell('verifying', 1, 1, 'Restore complete.')
    return { ok: true, ...known }
  }
  // The safety backup wouldn't have what others did after it was made, and neither would the restored workspace.
  return doAlone('The restore of a backup', run, true)
}

function explainUnpacking(error: unknown): never {
  const sentence = `Extraction failed: ${forUser(error, 'workspace:restoreExecute')}`
  throw new ExplainedError(sentence, sentence, { cause: error })
}

/** Fails if something is under way, or lies in the workspace's folder, that would be lost when it is replaced. */
export function expectQuiet(): void {
  expectAlone()
  expectNoneInside(WORKSPACE_DIR)
  const [work] = workUnderWay()
  if (!work) return
  throw new ExplainedError(
    `Nothing can be restored while DuvevOV is at work: its results would be lost. This is under way: ${work.name}. ` +
      'Wait for its end or cancel it, then try again.',
  )
}
