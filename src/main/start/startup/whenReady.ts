/*
 * Takes the application from the moment Electron is ready to its open windows, as one ordered list
 * that `runSteps` works through. A step that throws ends the start, unless it has a `warning`.
 * Storage is initialised before the channels are registered, and both come before the windows.
 * Several steps also report to the user through `reportBootCheck`, either directly or wrapped in
 * `check`. Steps that return a promise are waited for; those marked `void` let their work go on
 * behind the start.
 */
import { existsSync } from 'node:fs'
import {
  app,
  BrowserWindow,
  globalShortcut,
  type MediaAccessPermissionRequest,
  session,
  systemPreferences,
} from 'electron'
import { readNotesAhead } from '../../agentWork/memory/index.ts'
import { startVaultMirror } from '../../agentWork/vault/index.ts'
import { registerDisplayChangeListener } from '../../frame/desktopAccess/index.ts'
import { messageOf } from '../../frame/errors/index.ts'
import { findWayOut } from '../../frame/http/index.ts'
import { createOverlayWindow, followDisplays, followFocus } from '../../frame/orb/index.ts'
import {
  activeRoot,
  DB_PATH,
  logToDisk,
  printAndLog,
  storageFailure,
  WORKSPACE_DIR,
} from '../../frame/storage/index.ts'
import { startUpdater } from '../../frame/updates/index.ts'
import {
  createWindow,
  openMainWindow,
  registerQuestionBoxes,
  registerWindowControlHandlers,
  setMenu,
  watchDeveloperKeys,
} from '../../frame/window/index.ts'
import { askBeforeTheEnd } from '../../frame/work/index.ts'
import { registerOnboardingIpc } from '../../keeping/onboarding/index.ts'
import { ensureCurrentRegistered } from '../../keeping/workspaces/index.ts'
import { countProviders } from '../../models/providers/index.ts'
import { tidyArtifacts } from '../../records/artifacts/index.ts'
import { serveTavikFiles } from '../../records/workspaceFiles/index.ts'
import { checkTasks, initTopologyGuard } from '../../screens/screenTasks/index.ts'
import { disconnectAll } from '../../services/connections/index.ts'
import { registerTalkShortcut } from '../../speech/voice/index.ts'
import { registerHandlers } from '../ipc/index.ts'
import { registerBootIpc, reportBootCheck, reportBootComplete } from './bootChecks.ts'
import { reportLostProcesses } from './crashHooks.ts'
import { StartRefused } from './failure.ts'
import { initialisation } from './initialisation.ts'
import { runSteps, type Step } from './steps.ts'

/**
 * Names as `hasSwitch` takes them, without the leading dashes.
 */
const DEBUGGING = ['remote-debugging-port', 'remote-debugging-pipe', 'inspect', 'inspect-brk']
const HEAP_PERIOD_MS = 30_000
const HEAP_LIMIT_MB = 400

/** The steps between the moment when the desktop shell is ready and the running application, in their order. */
export const whenReady: readonly Step[] = [
  { name: 'workspace file scheme', run: serveTavikFiles },
  { name: 'Windows application id', run: () => app.setAppUserModelId('app.duvevov') },
  { name: 'dock icon', run: () => void app.dock?.show() },
  {
    name: 'way out',
    run: findWayOut,
    warning: '[Network] Requests may not get out through a proxy, as its settings could not be read:',
  },
  { name: 'menu', run: setMenu },
  {
    name: 'developer keys',
    // Has to be registered before the steps that open windows, as the event isn't repeated for
    // windows that already exist.
    run: () => app.on('browser-window-created', (_event, window) => watchDeveloperKeys(window)),
  },
  { name: 'question before the end', run: askBeforeTheEnd },
  { name: 'lost processes', run: reportLostProcesses },
  { name: 'page permissions', run: grantOnlyNeeded },
  { name: 'check: workspace pointer', run: checkWorkspacePointer },
  {
    name: 'initialisation',
    // `check` gives a promise, so the provider check and all later steps wait until the
    // initialisation is through.
    run: () => check('vault-migrations', 'MOUNTING VAULT + MIGRATIONS', initialise),
  },
  {
    name: 'check: provider registry',
    run: () => check('provider-registry', 'LOADING PROVIDER REGISTRY', describeProviders),
  },
  { name: 'remote debugging guard', run: refuseRemoteDebugging },
  {
    name: 'active workspace',
    warning: '[Workspace] The active workspace could not be registered:',
    run: ensureCurrentRegistered,
  },
  {
    name: 'channels',
    run: () => check('ipc-handlers', 'REGISTERING IPC HANDLERS', registerChannels),
  },
  { name: 'check: computer use', run: checkComputerUse },
  { name: 'display topology guard', run: initTopologyGuard },
  { name: 'display listener', run: registerDisplayChangeListener },
  { name: 'started', run: () => logToDisk('[App] Started successfully') },
  { name: 'main window', run: createWindow },
  { name: 'orb window', run: createOverlayWindow, warning: '[Orb] The orb could not be opened:' },
  { name: 'check: page logs', run: checkPageLogs },
  { name: 'complete', run: reportBootComplete },
  { name: 'updater', run: startUpdater },
  {
    name: 'shortcuts end with the application',
    run: () => app.on('will-quit', () => globalShortcut.unregisterAll()),
  },
  { name: 'push-to-talk shortcut', run: () => void setTimeout(registerTalkShortcut, 2000) },
  { name: 'focus of the orb window', run: followFocus },
  { name: 'displays of the orb window', run: followDisplays },
  { name: 'notes-vault mirror', run: startVaultMirror },
  // After the windows are there: the first search would otherwise keep everybody waiting.
  { name: 'notes', run: () => void setTimeout(readNotes, 3000).unref() },
  { name: 'orphaned artifacts', run: () => void setTimeout(tidyResults, 3000).unref() },
  { name: 'heap watch', run: startHeapWatch },
  {
    name: 'connections end with the application',
    run: () => app.on('will-quit', () => void disconnectAll()),
  },
  { name: 'dock activation', run: () => app.on('activate', openMainWindow) },
]

/** Does a part of the start that is shown to the user. */
async function check(name: string, label: string, work: () => string | Promise<string>): Promise<void> {
  // The `await` stands inside the `try`, so that work which throws at once and work whose promise
  // is rejected are reported alike.
  try {
    reportBootCheck(name, label, true, await work())
  } catch (error) {
    reportBootCheck(name, label, false, messageOf(error))
    // Reporting doesn't settle the failure. `runSteps` has to see the error too, or the start
    // would go on as if the work had been done.
    throw error
  }
}

/**
 * Compares the workspace that the pointer names now with the one this process works in. A
 * difference is reported as a failed check but not thrown, so the start goes on.
 */
function checkWorkspacePointer(): void {
  const root = activeRoot()
  const isInUse = root === WORKSPACE_DIR
  // With the pointer at `/b` and the process bound to `/a`, this reads `/b (db bound to /a!)`.
  const detail = isInUse ? root : `${root} (db bound to ${WORKSPACE_DIR}!)`
  reportBootCheck('workspace-pointer', 'RESOLVING WORKSPACE POINTER', isInUse && existsSync(root), detail)
}

async function initialise(): Promise<string> {
  // Comes first, so that no step of the initialisation begins on storage that has already failed.
  const failure = storageFailure()
  if (failure) throw failure
  // A second list inside the outer one. It logs its own line of times, and the outer step's time
  // includes all of it. An error that its steps don't cover with a warning passes through here to
  // `check`.
  await runSteps(initialisation)
  return `db at ${DB_PATH}`
}

function describeProviders(): string {
  const { all, enabled } = countProviders()
  return `${all} provider(s), ${enabled} enabled`
}

/**
 * The registrations run one after the other. If one throws, the later ones don't happen, and
 * `check` reports the whole group as failed.
 */
function registerChannels(): string {
  registerHandlers()
  registerWindowControlHandlers()
  registerQuestionBoxes()
  registerBootIpc()
  registerOnboardingIpc()
  return 'all channels registered'
}

/** Checks the tables for tasks on the screen. If they are missing such tasks can't begin, but the start goes on. */
function checkComputerUse(): void {
  const checks = checkTasks()
  // If `a` and `b` out of five checks fail, the detail reads `2/5 failed: a, b`. With an empty
  // list nothing has failed, so the check passes with `0 statements prepared`.
  const failed = checks.filter(({ ok }) => !ok).map(({ name }) => name)
  const detail =
    failed.length > 0
      ? `${failed.length}/${checks.length} failed: ${failed.join(', ')}`
      : `${checks.length} statements prepared`
  reportBootCheck('cu-selfcheck', 'CU STATEMENT SELF-CHECK', failed.length === 0, detail)
}

function checkPageLogs(): void {
  // Looks at the windows open at this moment, so it has to come after the steps that create them.
  // `every` is also true for an empty list: without windows the check passes. One window whose
  // page has no listener for console messages is enough to fail it.
  const isForwarded = BrowserWindow.getAllWindows().every(
    ({ webContents }) => webContents.listenerCount('console-message') > 0,
  )
  const label = 'ATTACHING RENDERER LOG FORWARDERS'
  reportBootCheck('renderer-forwarders', label, isForwarded, 'main + overlay consoles forwarded')
}

/** The permissions that pages get: microphone and camera, and copying. */
const GRANTED: readonly string[] = ['media', 'clipboard-sanitized-write']

/**
 * Electron asks in two ways. The first handler answers at once when a page only looks up a
 * permission, so it can't wait for the system. The second answers a page's request, and may take
 * the time to ask the user.
 */
function grantOnlyNeeded(): void {
  session.defaultSession.setPermissionCheckHandler((_page, permission) => GRANTED.includes(permission))
  session.defaultSession.setPermissionRequestHandler(async (_page, permission, answer, details) => {
    // Only requests for media have `mediaTypes`. For copying, the list falls back to an empty one,
    // and `isGrantedBySystem` then has no device to ask about.
    const { mediaTypes = [] } = details as MediaAccessPermissionRequest
    // The order matters: for a permission that isn't in `GRANTED`, the system is never asked.
    answer(GRANTED.includes(permission) && (await isGrantedBySystem(mediaTypes)))
  })
}

/**
 * Whether macOS lets the application use these devices. If the user hasn't allowed it there is only silence, and
 * Electron doesn't ask them by itself.
 */
async function isGrantedBySystem(mediaTypes: readonly ('audio' | 'video')[]): Promise<boolean> {
  // `askForMediaAccess` exists on macOS only, so other platforms have to leave before the loop.
  if (process.platform !== 'darwin') return true
  for (const type of mediaTypes) {
    const device = type === 'audio' ? 'microphone' : 'camera'
    // The first refusal decides. A page that wants microphone and camera together gets neither if
    // one is denied, and the devices after the denied one aren't asked for.
    if (!(await systemPreferences.askForMediaAccess(device))) return false
  }
  return true
}

/**
 * Refuses to start with remote debugging. Any program could then control an installed application and read its user's
 * data.
 */
function refuseRemoteDebugging(): void {
  // Runs from source aren't packaged, so debugging stays possible during development. The step has
  // no `warning`, so the error ends the start.
  if (app.isPackaged && DEBUGGING.some(name => app.commandLine.hasSwitch(name))) {
    throw new StartRefused(
      'DuvevOV does not start with remote debugging switched on. Start it without that option.',
    )
  }
}

/**
 * Runs from a timer, long after its step has returned, so `runSteps` can't catch a failure any
 * more. Without this `catch` it would be an unhandled rejection.
 */
const readNotes = () =>
  readNotesAhead().catch(error => console.warn('[Memory] The notes can’t be read yet:', error))

/**
 * Needs its own `catch` for the same reason as `readNotes`.
 */
const tidyResults = () =>
  tidyArtifacts().catch(error => console.warn('[App] Orphan artifact migration failed:', error))

function startHeapWatch(): void {
  // Rounds to whole megabytes before comparing: 419,000,000 bytes give 400 and stay quiet,
  // 420,000,000 give 401 and are logged.
  const inMb = (bytes: number) => Math.round(bytes / 1_048_576)
  const timer = setInterval(() => {
    const { heapUsed, rss } = process.memoryUsage()
    // Only the JavaScript heap decides; `rss`, the memory of the whole process, is logged for
    // comparison. While the heap stays above the limit, the line comes again every period.
    if (inMb(heapUsed) <= HEAP_LIMIT_MB) return
    printAndLog('warn', `[Memory] High: heap=${inMb(heapUsed)}MB rss=${inMb(rss)}MB`)
  }, HEAP_PERIOD_MS)
  app.on('will-quit', () => clearInterval(timer))
}
