import { app, dialog } from 'electron'
import { logToDisk } from '../storage/index.ts'

/** A start-up that can't go on tells the user and ends, so that the next start finds no process in its way. */
export function endStartUp(reason: unknown): void {
  logToDisk(`[CRASH] unhandledRejection: ${String(reason)}`)
  console.error('[CRASH] Start-up ended:', reason)
  dialog.showErrorBox('DuvevOV could not start', reason instanceof Error ? reason.message : String(reason))
  app.exit(1)
}
