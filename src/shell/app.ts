/*
 * Offers a part of Electron's `app` on top of a browser that runs as a process of its own. `start`
 * opens that browser, and `whenReady` is its promise. An orderly end goes from `quit` through
 * `leave` to `end`, and listeners or windows can stop it before `end`. The flag `quitting` is
 * shared by all of these. Events of the windows, acts from the Dock or taskbar and signals are
 * passed on to the same emitter and functions.
 */
import { spawn } from 'node:child_process'
import { EventEmitter } from 'node:events'
import type { App } from 'electron'
import { dropErrors, errorsAreRead } from './dialog.ts'
import { allows, createEvent } from './event.ts'
import { appPath, manifest, switches } from './host.ts'
import {
  holdFolder,
  releaseFolder,
  reportSecondStart,
  type SecondStart,
  watchSecondStarts,
} from './instance.ts'
import { getName, getPath, setName } from './paths.ts'
import { hasPerson, hearPerson, onAct, tell } from './person.ts'
import { becomeReady } from './ready.ts'
import { interceptRequests } from './requests.ts'
import { closeBrowser, openBrowser } from './runtime.ts'
import type { BrowserWindow } from './window/browser-window.ts'
import { comeBack, fleet, isAppHidden, otherInFront, showApp, windows } from './window/fleet.ts'
import { followTargets } from './window/targets.ts'

type Served = Pick<
  App,
  | 'getName'
  | 'setName'
  | 'getVersion'
  | 'getPath'
  | 'getAppPath'
  | 'isPackaged'
  | 'whenReady'
  | 'focus'
  | 'quit'
  | 'exit'
  | 'relaunch'
  | 'requestSingleInstanceLock'
  | 'setAppUserModelId'
  | 'setBadgeCount'
>

hearPerson()

/**
 * While this is true, neither an emptied fleet nor the browser's exit starts anything more. It
 * falls back to false when a quit is refused.
 */
let quitting = false
let isOnlyInstance = false
let relaunchWith: { command: string; args: string[] } | undefined

const emitter = new EventEmitter()

const operations: Served = {
  getName,
  setName,
  getVersion: () => manifest.version ?? '',
  getPath,
  getAppPath: () => appPath,
  isPackaged: false,
  whenReady: () => whenReady,
  focus({ steal } = { steal: false }) {
    if (steal && process.platform === 'darwin' && !otherInFront()?.keepsFront) comeBack()
    windows.values().next().value?.focus()
  },
  quit,
  // Asks neither `before-quit` nor `will-quit`, and destroys the windows instead of closing them.
  exit: code => void end(code ?? 0),
  relaunch({ args = process.argv.slice(1), execPath = process.execPath } = {}) {
    // If a test has started the application, it also starts it again, so that it keeps control of it.
    if (hasPerson()) tell('app.relaunch', { args, execPath })
    else relaunchWith = { command: execPath, args: [...process.execArgv, ...args] }
  },
  requestSingleInstanceLock(additionalData) {
    const folder = getPath('userData')
    // Once the folder is held, further calls answer true without taking it again.
    if (isOnlyInstance) return true
    isOnlyInstance = holdFolder(folder)
    if (isOnlyInstance) watchSecondStarts(folder, secondStart)
    else reportSecondStart(folder, { argv: process.argv, workingDirectory: process.cwd(), additionalData })
    return isOnlyInstance
  },
  setAppUserModelId() {},
  setBadgeCount(count = 0) {
    tell('app.setBadgeCount', { count })
    return true
  },
}

const commandLine: Pick<App['commandLine'], 'hasSwitch' | 'getSwitchValue'> = {
  hasSwitch: name => switches.has(name),
  getSwitchValue: name => switches.get(name) ?? '',
}

/** What there is on macOS only. */
const onMac: Pick<App, 'show' | 'isHidden'> = { show: showApp, isHidden: isAppHidden }
const dock: Pick<NonNullable<App['dock']>, 'show'> = { show: async () => {} }

/**
 * `Object.assign` returns the emitter itself, so listeners added to `app` hear what is emitted
 * here.
 */
export const app = Object.assign(emitter, operations, {
  commandLine,
  ...(process.platform === 'darwin' && { ...onMac, dock }),
})

const whenReady = start()

async function start(): Promise<void> {
  // The application's own modules load first, since one of them sets its name.
  await new Promise(resolve => setImmediate(resolve))
  try {
    // This promise never settles, so whatever waits for `whenReady` doesn't go on while the
    // application is ending.
    if (quitting) return await new Promise(() => {})
    const { browser, process: child } = await openBrowser()
    child.once('exit', browserGone)
    interceptRequests(browser)
    followTargets(browser)
  } catch (error) {
    // During a quit, a failed start is neither printed nor turned into status 1, since `end` sets
    // the status.
    if (quitting) return await new Promise(() => {})
    console.error((error as Error).message)
    process.exit(1)
  }
  becomeReady()
  // Listeners run within this call, so they come before callbacks that wait for `whenReady`.
  emitter.emit('ready', createEvent(), {})
}

function secondStart({ argv, workingDirectory, additionalData }: SecondStart): void {
  // Another start can be reported before the browser is open. The event waits until then.
  void whenReady.then(() =>
    emitter.emit('second-instance', createEvent(), argv, workingDirectory, additionalData),
  )
}

function quit(): void {
  if (quitting || !allows(emitter, 'before-quit')) return
  quitting = true
  // A copy, since closing windows changes the collection, and `reverse` would otherwise have no
  // array to work on.
  const open = [...windows.values()]
  // With one of them, those that stand before it close, too. macOS begins with the newest.
  for (const window of process.platform === 'darwin' ? open.reverse() : open) {
    if (!window.isDestroyed()) window.close()
  }
  // If one of two windows stays open, the size is 1 and the quit is given up. A later one can then
  // begin anew.
  if (windows.size === 0) leave()
  else quitting = false
}

function leave(): void {
  quitting = true
  if (allows(emitter, 'will-quit')) void end(0)
  else quitting = false
}

async function end(code: number): Promise<void> {
  // `exit` comes here directly, so the flag is set here too. Without it, `browserGone` would take
  // the closing of the browser below for a crash and exit with status 1.
  quitting = true
  for (const window of [...windows.values()]) if (!window.isDestroyed()) window.destroy()
  emitter.emit('quit', createEvent(), code)
  await errorsAreRead()
  await closeBrowser()
  // The folder has to be free before the successor is spawned, or that one could find it held and
  // count as a second start.
  releaseFolder()
  if (relaunchWith) {
    spawn(relaunchWith.command, relaunchWith.args, { detached: true, stdio: 'ignore' }).unref()
  }
  process.exit(code)
}

function browserGone(): void {
  if (quitting) return
  quitting = true
  const details = { reason: 'crashed', exitCode: 1 }
  for (const window of [...windows.values()]) {
    window.webContents.emit('render-process-gone', createEvent(), details)
  }
  console.error('The browser that showed the windows has ended, so the application ends too. Start it again.')
  process.exit(1)
}

fleet.on('created', (window: BrowserWindow) => emitter.emit('browser-window-created', createEvent(), window))
fleet.on('focus', (window: BrowserWindow) => emitter.emit('browser-window-focus', createEvent(), window))
fleet.on('blur', (window: BrowserWindow) => emitter.emit('browser-window-blur', createEvent(), window))
fleet.on('gone', (contents, details) => emitter.emit('render-process-gone', createEvent(), contents, details))
// As in Electron, a listener for `window-all-closed` decides what happens then. Without one, the
// application quits.
fleet.on('empty', () => {
  if (quitting) return
  if (emitter.listenerCount('window-all-closed') > 0) emitter.emit('window-all-closed')
  else quit()
})

// From the Dock or taskbar.
onAct('app.quit', quit)
onAct('app.activate', () => {
  comeBack()
  emitter.emit('activate', createEvent(), windows.size > 0)
})

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
  // A handler replaces Node's immediate end on these signals, so windows and listeners are still
  // asked.
  process.on(signal, () => {
    dropErrors()
    quit()
  })
}
