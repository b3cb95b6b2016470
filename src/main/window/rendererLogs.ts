import { app, type BrowserWindow } from 'electron'
import { logToDisk } from '../storage/index.ts'

/** Names of the pages' console levels by number. */
export const LEVEL_NAMES = ['verbose', 'info', 'warn', 'error'] as const

const LEVELS = { debug: 0, info: 1, warning: 2, error: 3 } as const

/** Copies the console of a window's page into the main log; ordinary lines only in development or on demand. */
export function attachRendererLogForwarder(window: BrowserWindow, source: string): void {
  const wish = process.env.TAVIK_RENDERER_LOGS
  const ordinary = wish === '1' || (wish !== '0' && !app.isPackaged)
  console.log(
    `[Renderer] log forwarder attached — source=${source} info-tier=${ordinary ? 'ON' : 'OFF'} ` +
      `TAVIK_RENDERER_LOGS=${wish ?? 'unset'} packaged=${app.isPackaged}`,
  )
  window.webContents.on('console-message', ({ level, message, lineNumber, sourceId }) => {
    const number = LEVELS[level]
    if (number >= 2) {
      const file = sourceId.split('/').at(-1) || '?'
      const line = `[renderer:${source}] [${LEVEL_NAMES[number]}] ${message} (${file}:${lineNumber})`
      console.log(line)
      logToDisk(line)
    } else if (ordinary) {
      console.log(`[renderer:${source}] ${message}`)
    }
  })
}
