/*
 * Connects the vault mirror to the page's messages and to events of the application. The page can
 * pick or clear a vault, start a pass, switch the user file on or off and read the status and the
 * notices. Passes also start when a window gets the focus and by a timer, which ends with the
 * application. Settings are kept by state.ts and passes run in sync.ts.
 */
import { join } from 'node:path'
import { app, dialog, type OpenDialogOptions } from 'electron'
import { ExplainedError } from '../../frame/errors/index.ts'
import { VAULT_SUBFOLDER, workOnFiles } from '../../frame/fileWork/index.ts'
import { handle, handleWithWindow } from '../../frame/messages/index.ts'
import { realPath, WORKSPACE_DIR } from '../../frame/storage/index.ts'
import { listNotices, reportRetainedUserFiles } from './notices.ts'
import { getIncludeUserMd, getVaultStatus, keepIncludeUserMd, setVaultPath, vaultOwner } from './state.ts'
import { runVaultSync, syncAnew, syncIfDirty } from './sync.ts'

const PICKER: OpenDialogOptions = { properties: ['openDirectory', 'createDirectory'] }
const CHANGES_MS = 5 * 60_000

export function registerVaultHandlers(): void {
  handleWithWindow('vault:pick', async window => {
    const picked = await (window ? dialog.showOpenDialog(window, PICKER) : dialog.showOpenDialog(PICKER))
    const [path] = picked.canceled ? [] : picked.filePaths
    if (!path) return null
    if (realPath(join(path, VAULT_SUBFOLDER)) === realPath(WORKSPACE_DIR)) throw holdsWorkspace(path)
    // The claim comes before the path is stored. If it throws, the former setting stays as it was.
    await workOnFiles('claimVault', { vault: path, owner: vaultOwner(), home: WORKSPACE_DIR })
    setVaultPath(path)
    return path
  })
  handle('vault:getStatus', getVaultStatus)
  handle('vault:clear', () => setVaultPath(null))
  handle('vault:sync', syncAnew)
  handle('vault:setIncludeUserMd', async on => {
    // Read before it is overwritten, so that only a change from on to off is reported.
    const wasOn = getIncludeUserMd()
    keepIncludeUserMd(on)
    if (wasOn && !on) await reportRetainedUserFiles()
  })
  handle('vault:listConflicts', listNotices)
}

const holdsWorkspace = (path: string) =>
  new ExplainedError(
    `The folder “${VAULT_SUBFOLDER}” in ${path} is your workspace itself. Choose the folder that Obsidian opens as your vault.`,
  )

/**
 * Keeps the vault in step with the agents' files: whenever the user comes back to the application, perhaps from their
 * notes, and at regular times.
 */
export function startVaultMirror(): void {
  app.on('browser-window-focus', () => {
    runVaultSync().catch(error => console.error('[Vault] focus sync failed:', error))
  })
  // A tick starts a pass only if agents' files were marked as changed, while a focus asks for one
  // regardless.
  const timer = setInterval(() => {
    syncIfDirty().catch(error => console.error('[Vault] interval sync failed:', error))
  }, CHANGES_MS)
  app.on('will-quit', () => clearInterval(timer))
}
