import { app, dialog, Menu, protocol } from 'electron'
import { ExplainedError } from '../../frame/errors/index.ts'
import { findWorkspace } from './findWorkspace.ts'

/**
 * Starts what can't wait for the workspace. All else is loaded after that was found, since its modules open the
 * database and fix the folders while they load.
 */
export function startApplication(): void {
  app.setName('DuvevOV')
  if (!app.requestSingleInstanceLock()) {
    process.stderr.write(
      '[DuvevOV] Another instance is already running and holds the single-instance lock; this one is exiting without opening a window.\n',
    )
    app.quit()
    process.exit(0)
  }
  // Without this, Electron gives every window a menu of its own.
  Menu.setApplicationMenu(null)
  const privileges = {
    secure: true,
    standard: true,
    supportFetchAPI: true,
    corsEnabled: false,
    // Without this, players wait for the whole file.
    stream: true,
  }
  protocol.registerSchemesAsPrivileged([{ scheme: 'tavik-file', privileges }])

  findWorkspace(async () => {
    const { prepareDesktop } = await import('./run.ts')
    prepareDesktop()
  }).catch(endUnloaded)
}

/** Tells the user why a module couldn't be loaded. Nothing else can do that yet. */
function endUnloaded(error: Error): void {
  if (!(error instanceof ExplainedError)) console.error('[CRASH] Start-up ended:', error)
  dialog.showErrorBox('DuvevOV could not start', error.message)
  app.exit(1)
}
