import { dirname } from 'node:path'
import { dialog } from 'electron'
import type { BackupResult, Dismissed } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { broadcastToRenderer, handleWithWindow } from '../../frame/messages/index.ts'
import { isInside, WORKSPACE_DIR } from '../../frame/storage/index.ts'
import { doAlone, expectAlone } from '../../frame/work/index.ts'
import { archiveName, createBackup } from './create.ts'

export function registerBackupHandlers(): void {
  handleWithWindow(
    'workspace:backupStart',
    async (window): Promise<BackupResult | Dismissed> => {
      expectAlone()
      const options = {
        title: 'Save Workspace Backup',
        defaultPath: archiveName('Backup'),
        filters: [{ name: 'Zip Archive', extensions: ['zip'] }],
      }
      const { canceled, filePath } = await (window
        ? dialog.showSaveDialog(window, options)
        : dialog.showSaveDialog(options))
      if (canceled || !filePath) return { ok: false, canceled: true }
      if (isInside(dirname(filePath), WORKSPACE_DIR)) {
        throw new ExplainedError(
          'The next restore would take a backup inside the workspace with it. Choose a place outside of it.',
        )
      }
      return doAlone('A backup of the workspace', () =>
        createBackup(filePath, progress => broadcastToRenderer('workspace:backupProgress', progress)),
      )
    },
    error => ({ ok: false, error }),
  )
}
