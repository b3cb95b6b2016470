/*
 * Moves the workspace in two requests: one copies it and switches to the copy, the other deletes
 * the old folder later. The move checks the target, makes a safety backup, writes the copy as a
 * draft and then changes the pointer, after which a restart is awaited. The deletion is asked of
 * the workspace that has moved, and takes only its recorded former folder. Both go through
 * `doAlone`.
 */
import { existsSync } from 'node:fs'
import { rm, rmdir } from 'node:fs/promises'
import { basename, resolve } from 'node:path'
import type { MigrationResult, OkResult } from '../../../contract/index.ts'
import { forUser } from '../../frame/errors/index.ts'
import { workOnFiles } from '../../frame/fileWork/index.ts'
import { WORKSPACE_DIR, withPatience } from '../../frame/storage/index.ts'
import { awaitRestart, doAlone } from '../../frame/work/index.ts'
import { formerFolder, planMove } from '../arrival/index.ts'
import { createSafetyBackup, type OnProgress, writeDraft } from '../backup/index.ts'
import {
  deleteWorkspaceFolder,
  expectNoneInside,
  findByRoot,
  registerWorkspace,
  removeFromRegistry,
  writePointer,
} from '../workspaces/index.ts'
import { whyNotThere } from './target.ts'

/** Copies the workspace while the user works on. The next start takes the copy over, with what was done meanwhile. */
export function migrateExecute(newPath: string, onProgress: OnProgress): Promise<MigrationResult> {
  return doAlone('The move of the workspace', async () => {
    const target = resolve(newPath)
    const refusal = whyNotThere(newPath)
    if (refusal) return { ok: false, error: refusal }

    onProgress({ phase: 'backup', current: 0, total: 1, message: 'Creating pre-migration backup…' })
    // This stands outside the `try`: if the backup fails, the whole move rejects before the target
    // is touched. Later failures are answered together with the backup's path.
    const preMigrationBackupPath = await createSafetyBackup('move', ({ current, total, message }) =>
      onProgress({ phase: 'backup', current, total: total || 1, message: `Backup: ${message}` }),
    )
    try {
      // Only an empty folder gets past `whyNotThere`. `rmdir` fails if something has been put
      // there since, so the move stops instead of deleting it.
      if (existsSync(target)) await withPatience(() => rmdir(target))
      await writeDraft(target, draft => copyTo(target, draft, onProgress))
    } catch (error) {
      return { ok: false, error: forUser(error, 'workspace:migrateExecute'), preMigrationBackupPath }
    }
    // The workspace keeps its name. Its former folder stays in the list until it is deleted.
    registerWorkspace(findByRoot(WORKSPACE_DIR)?.name ?? basename(target), target)
    awaitRestart('The moved workspace')
    onProgress({ phase: 'switch', current: 1, total: 1, message: 'Migration complete.' })
    // `WORKSPACE_DIR` is still the old folder here, as the running process stays in it until the
    // restart.
    return { ok: true, newPath: target, oldPath: WORKSPACE_DIR, preMigrationBackupPath }
  })
}

async function copyTo(target: string, draft: string, onProgress: OnProgress): Promise<void> {
  try {
    await workOnFiles('copyWorkspace', { from: WORKSPACE_DIR, to: draft }, onProgress)
    planMove(draft, WORKSPACE_DIR)
    onProgress({ phase: 'switch', current: 0, total: 1, message: 'Activating new workspace location…' })
    // The pointer changes last, when the copy and its plan are complete. An error before this
    // leaves the application with the old folder.
    writePointer(target)
  } catch (error) {
    // A failed removal is ignored so that the error which stopped the copy is the one reported.
    // `writeDraft` takes the draft off its list only after success, so a later start tries to
    // remove it again.
    await withPatience(() => rm(draft, { recursive: true, force: true })).catch(() => {})
    throw error
  }
}

/** Deletes the folder that the running workspace was moved from, and no other. */
export function cleanupOldWorkspace(oldPath: string): Promise<OkResult> {
  return doAlone('The deletion of the old folder', async () => {
    // The paths are compared as text, so the window has to send the former folder exactly as it
    // was given.
    if (oldPath !== formerFolder(WORKSPACE_DIR)) {
      return { ok: false, error: 'This is not the folder that the workspace was moved from.' }
    }
    expectNoneInside(oldPath)
    // The callback compares the old folder with the running workspace. If it finds something saved
    // only in the old one it throws, and both the folder and its entry in the list stay.
    await deleteWorkspaceFolder(oldPath, () =>
      workOnFiles('expectNothingSaved', { from: oldPath, to: WORKSPACE_DIR }),
    )
    const entry = findByRoot(oldPath)
    if (entry) removeFromRegistry(entry.id)
    return { ok: true }
  })
}
