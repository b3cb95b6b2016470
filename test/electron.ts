import { EventEmitter } from 'node:events'
import type { BrowserWindowConstructorOptions, MessageBoxOptions } from 'electron'
import { checkAccelerator } from '../src/shell/accelerator.ts'
import { getName, getPath, setName } from '../src/shell/paths.ts'
import { becomeReady } from '../src/shell/ready.ts'
import { BrowserWindow as ShellWindow } from '../src/shell/window/browser-window.ts'
import { fleet } from '../src/shell/window/fleet.ts'

// Unit tests get this in place of `electron`. It is the project's own shell, but its windows have no pages, and the test
// answers the questions to the user.

export { desktopCapturer } from '../src/shell/desktop-capturer.ts'
export { ipcMain } from '../src/shell/ipc-main.ts'
export { nativeImage } from '../src/shell/native-image.ts'
export { act } from '../src/shell/person.ts'
export { safeStorage } from '../src/shell/safe-storage.ts'
export { screen } from '../src/shell/window/screen.ts'

becomeReady()

export const app = Object.assign(new EventEmitter(), {
  isPackaged: false,
  getName,
  setName,
  getPath,
  getAppPath: () => process.cwd(),
  isReady: () => true,
  whenReady: () => Promise.resolve(),
})

export const powerMonitor = new EventEmitter()

const blockers: unknown[] = []
export const powerSaveBlocker = {
  start: (kind: string) => blockers.push(kind) - 1,
  stop: (id: number) => delete blockers[id],
  isStarted: (id: number) => id in blockers,
}

for (const name of ['created', 'focus', 'blur'])
  fleet.on(name, window => app.emit(`browser-window-${name}`, {}, window))

/** A session in which no page ever opens. */
const session = { openPage: () => new Promise(() => {}) } as never

export class BrowserWindow extends ShellWindow {
  constructor(options: BrowserWindowConstructorOptions = {}) {
    super({ ...options, webPreferences: { ...options.webPreferences, session } })
  }
}

const shortcuts = new Map<string, () => void>()
/** Throws if Electron wouldn't know a key, as Electron does. */
const known = (accelerator: string) => {
  checkAccelerator(accelerator)
  return accelerator
}
export const globalShortcut = {
  register: (accelerator: string, press: () => void) => Boolean(shortcuts.set(known(accelerator), press)),
  unregister: (accelerator: string) => void shortcuts.delete(known(accelerator)),
  isRegistered: (accelerator: string) => shortcuts.has(known(accelerator)),
  press: (accelerator: string) => shortcuts.get(accelerator)?.(),
}

export const systemPreferences = {
  isTrustedAccessibilityClient: () => true,
  getMediaAccessStatus: () => 'granted',
  canPromptTouchID: () => false,
  promptTouchID: () => Promise.reject(new Error('Canceled by user.')),
}

export const dialog = {
  showOpenDialog: () => Promise.resolve({ canceled: true, filePaths: [] }),
  /** The window to which the question belongs comes first, if there is one. */
  showMessageBox: (...call: [...window: unknown[], options: MessageBoxOptions]) =>
    Promise.resolve({ response: (call.at(-1) as MessageBoxOptions).cancelId ?? 0 }),
}

export const shell = { openExternal: (_address: string) => Promise.resolve() }
