import { dialog, type OpenDialogOptions } from 'electron'
import { handle, handleOk, handleWithWindow } from '../../frame/messages/index.ts'
import { activeRoot } from '../../frame/storage/index.ts'
import { adoptWorkspace, createWorkspace, destroyWorkspaceFiles } from './folders.ts'
import { inventoryWorkspace } from './inventory.ts'
import { findById, loadRegistry, removeFromRegistry } from './registry.ts'
import { switchWorkspace } from './switch.ts'

const FOLDER_PICKER: OpenDialogOptions = { properties: ['openDirectory', 'createDirectory'] }

export function registerWorkspaceRegistryHandlers(): void {
  handle('wsreg:list', () => ({ activeRoot: activeRoot(), workspaces: loadRegistry() }))
  handle('wsreg:create', createWorkspace)
  handle('wsreg:adopt', adoptWorkspace)
  handleWithWindow('wsreg:pickDirectory', async window => {
    const picked = await (window
      ? dialog.showOpenDialog(window, FOLDER_PICKER)
      : dialog.showOpenDialog(FOLDER_PICKER))
    return picked.canceled ? null : (picked.filePaths[0] ?? null)
  })
  handle('wsreg:inventory', id => {
    const entry = findById(id)
    return entry ? { entry, inventory: inventoryWorkspace(entry.root) } : null
  })
  handleOk('wsreg:switch', switchWorkspace)
  handle('wsreg:remove', id => {
    const entry = findById(id)
    if (!entry) return { ok: false, error: 'Workspace not in registry' }
    const { name, root } = entry
    if (root === activeRoot()) {
      const error = 'Refusing to remove the ACTIVE workspace from the registry — switch away first'
      return { ok: false, error }
    }
    removeFromRegistry(id)
    console.log(`[Workspace] removed '${name}' from registry (files left untouched at ${root})`)
    return { ok: true, filesLeftAt: root }
  })
  handle('wsreg:destroyFiles', (id, confirmName) => destroyWorkspaceFiles(id, confirmName, activeRoot()))
}
