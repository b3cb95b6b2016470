import { app } from 'electron'
import { appLogPath, db, installMainConsoleTee, writeWaiting } from '../../frame/storage/index.ts'
import { getMainWindow, openMainWindow, saveAtTheEnd } from '../../frame/window/index.ts'
import { bootState } from './bootChecks.ts'
import { installCrashHooks } from './crashHooks.ts'
import { endStartUp } from './failure.ts'
import { runSteps } from './steps.ts'
import { whenReady } from './whenReady.ts'

const CHECKPOINT_MS = 5 * 60_000

/** The process's life before the desktop shell is ready; `whenReady.ts` goes on from there. */
export function prepareDesktop(): void {
  installMainConsoleTee(appLogPath)
  app.on('second-instance', () => {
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

/**
 * Writes the newest changes into the database's file at regular times. They are first kept in a second file, which is
 * missing if only the first is copied.
 */
function keepDatabaseFileWhole(): void {
  setInterval(() => {
    try {
      db.exec('PRAGMA wal_checkpoint(PASSIVE)')
    } catch (error) {
      console.warn('[Storage] The database file could not be brought up to date:', error)
    }
  }, CHECKPOINT_MS).unref()
  saveAtTheEnd(writeWaiting)
  // Runs last, after everything that still writes while the application quits.
  process.once('exit', () => {
    writeWaiting()
    db.close()
  })
}
