import type { BrowserWindow, BrowserWindowConstructorOptions } from 'electron'
import { openPageWindow, type PageWindow } from './pageWindow.ts'
import { attachRendererLogForwarder } from './rendererLogs.ts'

const LOOK: BrowserWindowConstructorOptions = {
  show: false,
  frame: false,
  transparent: true,
  backgroundColor: '#00000000',
  hasShadow: false,
  resizable: false,
  skipTaskbar: true,
  focusable: false,
  ...(process.platform === 'darwin' && { type: 'panel' }),
}

/** Opens a window above whatever application is in front. `source` names its page in the log. */
export function openFloatingWindow({ options, ...page }: PageWindow, source: string): BrowserWindow {
  const window = openPageWindow({ ...page, options: { ...LOOK, ...options } })
  attachRendererLogForwarder(window, source)
  window.setAlwaysOnTop(true, 'screen-saver')
  // The last option keeps macOS from taking the whole application out of its dock.
  window.setVisibleOnAllWorkspaces(true, { visibleOnFullScreen: true, skipTransformProcessType: true })
  return window
}
