/*
 * Offers a restore in two steps: the preview lets the user pick an archive and answers its
 * manifest, and the execution takes a path and broadcasts its progress. A further channel tells
 * which restored workspace waits for the next start.
 */
import { dialog, type OpenDialogOptions } from 'electron'
import type { Dismissed, RestorePreview } from '../../../contract/index.ts'
import { workOnFiles } from '../../frame/fileWork/index.ts'
import { broadcastToRenderer, handle, handleOr, handleWithWindow } from '../../frame/messages/index.ts'
import { expectQuiet, restoreBackup, restoredWorkspace } from './restore.ts'

const PICKER: OpenDialogOptions = {
  title: 'Select Backup to Restore',
  properties: ['openFile'],
  filters: [{ name: 'DuvevOV Backup', extensions: ['zip'] }],
}

export function registerRestoreHandlers(): void {
  const failed = (error: string) => ({ ok: false, error }) as const
  handleWithWindow(
    'workspace:restorePreview',
    async (window): Promise<RestorePreview | Dismissed> => {
      // Refuses before the user picks a file in vain. `restoreBackup` asks again, since work can
      // begin between the two steps.
      expectQuiet()
      const picked = await (window ? dialog.showOpenDialog(window, PICKER) : dialog.showOpenDialog(PICKER))
      const [archivePath] = picked.filePaths
      // After a cancelled dialog `filePaths` is empty, so `archivePath` is undefined.
      if (picked.canceled || !archivePath) return { ok: false, canceled: true }
      const manifest = await workOnFiles('readManifest', archivePath)
      return manifest ? { ok: true, archivePath, manifest } : failed('Not a valid DuvevOV backup file.')
    },
    failed,
  )
  handle('workspace:getRestored', restoredWorkspace)
  handleOr('workspace:restoreExecute', failed, archivePath =>
    restoreBackup(archivePath, progress => broadcastToRenderer('workspace:restoreProgress', progress)),
  )
}
