import { handle, registeredChannels } from '../messages/index.ts'
import { registerRendererAckHandler } from './acknowledgements.ts'

/**
 * The table of request channels behind the pages' stores and services. Each family registers its channels with a
 * function of its own, listed here in order; called once, before the first window exists.
 */
export function registerHandlers(): void {
  registerRendererAckHandler()
  registerSystemHandlers()
  console.log('[IPC] All handlers registered')
}

function registerSystemHandlers(): void {
  handle('system:ping', () => ({
    ok: true,
    timestamp: new Date().toISOString(),
    registeredChannels: registeredChannels(),
  }))
}
