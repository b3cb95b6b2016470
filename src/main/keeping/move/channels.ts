/*
 * Answers the window's requests about moving the workspace, from choosing a folder to deleting the
 * old one. The picker only proposes a path. The check and the move each take a path from the
 * window and judge it anew, so the move doesn't rely on the check having run. Progress goes out as
 * a broadcast, apart from the move's answer.
 */
import { basename, join } from 'node:path'
import { dialog, type OpenDialogOptions } from 'electron'
import type { MigrationPick } from '../../../contract/index.ts'
import { broadcastToRenderer, handle, handleOr, handleWithWindow } from '../../frame/messages/index.ts'
import { WORKSPACE_DIR } from '../../frame/storage/index.ts'
import { expectAlone } from '../../frame/work/index.ts'
import { formerFolder } from '../arrival/index.ts'
import { cleanupOldWorkspace, migrateExecute } from './move.ts'
import { migratePreFlight } from './target.ts'

export function registerMoveHandlers(): void {
  const failed = (error: string) => ({ ok: false, error }) as const
  handleWithWindow('workspace:migratePick', async (window): Promise<MigrationPick> => {
    expectAlone()
    const folder = basename(WORKSPACE_DIR)
    const picker: OpenDialogOptions = {
      title: 'Choose New Workspace Location',
      message: `Select a folder — the workspace will be placed inside it as "${folder}"`,
      properties: ['openDirectory', 'createDirectory'],
    }
    const picked = await (window ? dialog.showOpenDialog(window, picker) : dialog.showOpenDialog(picker))
    const [basePath] = picked.filePaths
    if (picked.canceled || !basePath) return { canceled: true }
    // The folder keeps its name: picking `/data` for a workspace in `/home/DuvevOV` gives
    // `/data/DuvevOV` as the new path.
    return { canceled: false, newPath: join(basePath, folder), basePath }
  })
  handle('workspace:migratePreFlight', migratePreFlight)
  handleOr('workspace:migrateExecute', failed, newPath =>
    migrateExecute(newPath, progress => broadcastToRenderer('workspace:migrateProgress', progress)),
  )
  handleOr('workspace:migrateCleanup', failed, cleanupOldWorkspace)
  handle('workspace:formerFolder', () => formerFolder(WORKSPACE_DIR))
}
