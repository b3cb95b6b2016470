import { app } from 'electron'
import { asText, traceOf } from '../../frame/errors/index.ts'
import { logToDisk } from '../../frame/storage/index.ts'

/** A fault anywhere is written down and does not end the process: the user's work goes on. */
export function installCrashHooks(): void {
  // If the terminal is gone, each line of the log would fail, and cause another one.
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

/** Also logs when the process of a page or of the desktop shell ends. */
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
