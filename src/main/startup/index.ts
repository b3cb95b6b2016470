import { app } from 'electron'
import { appLogPath, installMainConsoleTee } from '../storage/index.ts'
import { getMainWindow, openMainWindow } from '../window/index.ts'
import { registerTavikFileScheme } from '../workspaceFiles/index.ts'
import { bootState } from './bootChecks.ts'
import { installCrashHooks } from './crashHooks.ts'
import { endStartUp } from './failure.ts'
import { runSteps } from './steps.ts'
import { whenReady } from './whenReady.ts'

/** The process's life before the desktop shell is ready; `whenReady.ts` goes on from there. */
export function start(): void {
  app.setName('DuvevOV')
  if (!app.requestSingleInstanceLock()) {
    process.stderr.write(
      '[DuvevOV] Another instance is already running and holds the single-instance lock; this one is exiting without opening a window.\n',
    )
    app.quit()
    process.exit(0)
  }
  installMainConsoleTee(appLogPath)
  registerTavikFileScheme()
  app.on('second-instance', () => {
    if (getMainWindow() || bootState().done) openMainWindow()
  })
  installCrashHooks()
  app.on('window-all-closed', () => {
    if (process.platform === 'darwin') app.dock?.show()
    else app.quit()
  })
  app
    .whenReady()
    .then(() => runSteps(whenReady))
    .catch(endStartUp)
}
