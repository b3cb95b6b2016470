import { app } from 'electron'
import { logToDisk } from '../storage/index.ts'

/** A fault anywhere is written down and does not end the process: the user's work goes on. */
export function installCrashHooks(): void {
  // A terminal that has gone away must not turn every line into the next fault.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {})
  process.on('unhandledRejection', reason => {
    logToDisk(`[CRASH] unhandledRejection: ${String(reason)}`)
    console.error('[CRASH] Unhandled promise rejection:', reason)
  })
  process.on('uncaughtException', thrown => {
    const { message, stack } = thrown instanceof Error ? thrown : new Error(String(thrown))
    logToDisk(`[CRASH] uncaughtException: ${message}\n${stack}`)
    console.error('[CRASH] Uncaught exception:', message)
    console.error('[CRASH] Stack:', stack)
  })
}

/** The same for the processes of pages and of the desktop shell. */
export function reportLostProcesses(): void {
  app.on('render-process-gone', (_event, _page, { reason, exitCode }) => {
    logToDisk(`[CRASH] render-process-gone: reason=${reason} exitCode=${exitCode}`)
    console.error('[CRASH] Renderer process gone:', reason, exitCode)
  })
  app.on('child-process-gone', (_event, { type, reason }) => {
    logToDisk(`[CRASH] child-process-gone: type=${type} reason=${reason}`)
    console.error('[CRASH] Child process gone:', type, reason)
  })
}
