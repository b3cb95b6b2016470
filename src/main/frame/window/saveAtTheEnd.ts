import { app } from 'electron'

/**
 * Has something saved when the application ends. When Windows shuts down, only windows hear of it, and the process is gone
 * right after that.
 */
export function saveAtTheEnd(save: () => void): void {
  app.on('will-quit', save)
  app.on('browser-window-created', (_event, window) => window.on('session-end', save))
}
