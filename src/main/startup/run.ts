/*
 * Sets up the process's listeners and the care of the database file, then runs the `whenReady`
 * steps once Electron is ready. The listeners don't wait for that, so they are there during the
 * steps too.
 */
import { app } from 'electron'
import { appLogPath, installMainConsoleTee } from '../storage/index.ts'
import { getMainWindow, openMainWindow } from '../window/index.ts'
import { bootState } from './bootChecks.ts'
import { installCrashHooks } from './crashHooks.ts'
import { keepDatabaseFileWhole } from './databaseFile.ts'
import { endStartUp } from './failure.ts'
import { runSteps } from './steps.ts'
import { whenReady } from './whenReady.ts'

/** The process's life before the desktop shell is ready; `whenReady.ts` goes on from there. */
export function run(): void {
  installMainConsoleTee(appLogPath)
  app.on('second-instance', () => {
    // A second launch is ignored while the start is unfinished and has no window.
    if (getMainWindow() || bootState().done) openMainWindow()
  })
  installCrashHooks()
  keepDatabaseFileWhole()
  app.on('window-all-closed', () => {
    if (process.platform === 'darwin') app.dock?.show()
    else app.quit()
  })
  app
    .whenReady()
    .then(() => runSteps(whenReady))
    .catch(endStartUp)
}
