import { app } from 'electron'
import { asText, traceOf } from '../errors/index.ts'
import { logToDisk } from '../storage/index.ts'

/** A fault anywhere is written down and does not end the process: the user's work goes on. */
export function installCrashHooks(): void {
  // A terminal that has gone away must not turn every line into the next fault.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {})
  process.on('unhandledRejection', reason => {
    logToDisk(`[CRASH] unhandledRejection: ${asText(reason)}`)
    console.error('[CRASH] Unhandled promise rejection:', reason)
  })
  process.on('uncaughtException', thrown => {
    const error = thrown instanceof Error ? thrown : new Error(String(thrown))
    const trace = traceOf(error)
    logToDisk(`[CRASH] uncaughtException: ${error.message}\n${trace}`)
    console.error('[CRASH] Uncaught exception:', error.message)
    console.error('[CRASH] Stack:', trace)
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
