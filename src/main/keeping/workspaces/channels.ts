/*
 * Connects the workspace channels to storage and to the system's file manager. Several handlers
 * are the storage functions themselves, while the ones that open something stay with the
 * workspace's folder or a path inside it.
 */
import { shell } from 'electron'
import { ExplainedError } from '../../frame/errors/index.ts'
import { workOnFiles } from '../../frame/fileWork/index.ts'
import { handle, handleOr } from '../../frame/messages/index.ts'
import {
  DEFAULT_WS_ID,
  getWorkspace,
  getWorkspaceConfig,
  listSessionLogs,
  readSessionLog,
  realPathInside,
  updateWorkspaceConfig,
  WORKSPACE_DIR,
} from '../../frame/storage/index.ts'

/** Channels for the running workspace, its settings and its folder. */
export function registerWorkspaceHandlers(): void {
  handle('workspace:get', () => getWorkspace(DEFAULT_WS_ID))
  handle('workspace:getConfig', getWorkspaceConfig)
  handle('workspace:updateConfig', updateWorkspaceConfig)
  handleOr('workspace:listLogs', () => [], listSessionLogs)
  handle('workspace:readLog', readSessionLog)
  handle('workspace:openInFinder', filePath => {
    // null means that no such path was found inside the workspace; nothing is shown then and the
    // answer is false.
    const file = realPathInside(WORKSPACE_DIR, filePath)
    if (file) shell.showItemInFolder(file)
    return file !== null
  })
  handle('workspace:diagnostics', () => workOnFiles('diagnose', WORKSPACE_DIR))
  handle('workspace:openFolder', async (): Promise<true> => {
    // Electron reports a failure here as a text, not as a rejection, and '' means success. Hence
    // the throw.
    const failure = await shell.openPath(WORKSPACE_DIR)
    if (failure) throw new ExplainedError(`The folder ${WORKSPACE_DIR} could not be opened: ${failure}`)
    return true
  })
}
