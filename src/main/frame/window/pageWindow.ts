import { join } from 'node:path'
import { app, BrowserWindow, type BrowserWindowConstructorOptions } from 'electron'
import { admitPage } from '../messages/index.ts'
import { offerContextMenu } from './contextMenu.ts'
import { openAddress } from './openAddress.ts'

export interface PageWindow {
  /** The page's file in the page bundle. */
  readonly page: string
  /** The script that installs the page's bridge. A page that only shows something has none. */
  readonly bridge?: string
  /** What the page shows, if that never changes while it is open. */
  readonly content?: object
  readonly options: BrowserWindowConstructorOptions
}

/** Options for a page that draws its own title bar. On macOS, the system's buttons stand in it. */
export const OWN_TITLE_BAR: BrowserWindowConstructorOptions =
  process.platform === 'darwin'
    ? { titleBarStyle: 'hidden', trafficLightPosition: { x: 16, y: 14 } }
    : { frame: false }

const bundle = (...path: string[]) => join(app.getAppPath(), 'out', ...path)

/**
 * Opens a window with a page of our own and its bridge. Such a page never leaves its place: whatever it wants to
 * open goes to the system's browser.
 */
export function openPageWindow({ page, bridge, content, options }: PageWindow): BrowserWindow {
  const window = new BrowserWindow({
    ...options,
    webPreferences: {
      ...options.webPreferences,
      ...(bridge && { preload: bundle('preload', bridge) }),
      contextIsolation: true,
      sandbox: true,
      nodeIntegration: false,
    },
  })
  admitPage(window.webContents)
  offerContextMenu(window)
  window.webContents.on('will-navigate', event => {
    const isReload = event.url === window.webContents.getURL()
    if (!isReload) event.preventDefault()
  })
  window.webContents.setWindowOpenHandler(({ url }) => {
    openAddress(url)
    return { action: 'deny' }
  })
  window
    .loadFile(bundle('renderer', page), content && { hash: encodeURIComponent(JSON.stringify(content)) })
    // It can also be closed before its page is there.
    .catch(error => window.isDestroyed() || console.error(`[Window] ${page} could not be loaded:`, error))
  return window
}
