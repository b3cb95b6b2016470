import { app, dialog, Menu, protocol } from 'electron'
import { ExplainedError } from '../errors/index.ts'
import { findWorkspace } from './findWorkspace.ts'

/**
 * What can't wait for the workspace. The rest loads when that is found: its database opens and its folders are fixed
 * while the modules load.
 */
export function start(): void {
  app.setName('DuvevOV')
  if (!app.requestSingleInstanceLock()) {
    process.stderr.write(
      '[DuvevOV] Another instance is already running and holds the single-instance lock; this one is exiting without opening a window.\n',
    )
    app.quit()
    process.exit(0)
  }
  // Electron would put a menu of its own into every window.
  Menu.setApplicationMenu(null)
  const privileges = {
    secure: true,
    standard: true,
    supportFetchAPI: true,
    corsEnabled: false,
    // Without it a player waits for the whole file.
    stream: true,
  }
  protocol.registerSchemesAsPrivileged([{ scheme: 'tavik-file', privileges }])

  findWorkspace(async () => {
    const { run } = await import('./run.ts')
    run()
  }).catch(endUnloaded)
}

/** What fails while it loads does so before anything else could tell the user. */
function endUnloaded(error: Error): void {
  if (!(error instanceof ExplainedError)) console.error('[CRASH] Start-up ended:', error)
  dialog.showErrorBox('DuvevOV could not start', error.message)
  app.exit(1)
}
