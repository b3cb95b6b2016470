/*
 * Brings the application from Electron's readiness to its open window, as an ordered list for
 * `runSteps`. Listeners for new windows come before the window is created, and storage is
 * initialised before the request handlers are registered. An error in a step without a `warning`
 * ends the start. Work begun with `void` or a timer isn't waited for.
 */
import { app, globalShortcut } from 'electron'
import { registerHandlers } from '../ipc/index.ts'
import { push } from '../messages/index.ts'
import { registerOnboardingIpc } from '../onboarding/index.ts'
import { DB_PATH, logToDisk, storageFailure } from '../storage/index.ts'
import { startUpdater } from '../updates/index.ts'
import {
  createWindow,
  getMainWindow,
  openMainWindow,
  registerWindowControlHandlers,
  watchWindowShortcuts,
} from '../window/index.ts'
import { askBeforeTheEnd } from '../work/index.ts'
import { serveTavikFiles } from '../workspaceFiles/index.ts'
import { ensureCurrentRegistered } from '../workspaces/index.ts'
import { registerBootIpc, reportBootCheck, reportBootComplete } from './bootChecks.ts'
import { checkComputerUse, checkProviders, checkWorkspacePointer } from './checks.ts'
import { reportLostProcesses } from './crashHooks.ts'
import { startHeapWatch } from './heapWatch.ts'
import { initialisation } from './initialisation.ts'
import { grantOnlyMedia } from './permissions.ts'
import { refuseRemoteDebugging } from './remoteDebugging.ts'
import { runSteps, type Step } from './steps.ts'

const PUSH_TO_TALK = 'CommandOrControl+Shift+Space'

/** From the moment the desktop shell is ready until the application runs, in this order. */
export const whenReady: readonly Step[] = [
  { name: 'workspace file scheme', run: serveTavikFiles },
  { name: 'Windows application id', run: () => app.setAppUserModelId('app.duvevov') },
  { name: 'dock icon', run: () => void app.dock?.show() },
  {
    name: 'window shortcuts',
    // Reaches only windows created from now on, so it has to stay above the step that opens the
    // main window.
    run: () => app.on('browser-window-created', (_event, window) => watchWindowShortcuts(window)),
  },
  { name: 'question before the end', run: askBeforeTheEnd },
  { name: 'lost processes', run: reportLostProcesses },
  { name: 'page permissions', run: grantOnlyMedia },
  { name: 'check: workspace pointer', run: checkWorkspacePointer },
  { name: 'initialisation', run: initialise },
  { name: 'check: provider registry', run: checkProviders },
  { name: 'remote debugging guard', run: refuseRemoteDebugging },
  {
    name: 'active workspace',
    warning: '[Workspace] The active workspace could not be registered:',
    run: ensureCurrentRegistered,
  },
  { name: 'request table', run: registerHandlers },
  { name: 'window controls', run: registerWindowControlHandlers },
  { name: 'boot channels', run: registerBootIpc },
  { name: 'onboarding channels', run: registerOnboardingIpc },
  {
    name: 'check: request table',
    // Says true without a test of its own. It is reached only if the registrations above didn't
    // throw, as none of them has a `warning`.
    run: () => reportBootCheck('ipc-handlers', 'REGISTERING IPC HANDLERS', true, 'all channels registered'),
  },
  { name: 'check: computer use', run: checkComputerUse },
  { name: 'display topology guard' },
  { name: 'display listener' },
  { name: 'started', run: () => logToDisk('[App] Started successfully') },
  { name: 'main window', run: createWindow },
  { name: 'orb window' },
  {
    name: 'check: page logs',
    run: () =>
      reportBootCheck(
        'renderer-forwarders',
        'ATTACHING RENDERER LOG FORWARDERS',
        true,
        'main + overlay consoles forwarded',
      ),
  },
  { name: 'complete', run: reportBootComplete },
  { name: 'updater', run: startUpdater },
  {
    name: 'shortcuts end with the application',
    // Global shortcuts belong to the whole desktop, so they are given back when the application
    // quits.
    run: () => app.on('will-quit', () => globalShortcut.unregisterAll()),
  },
  { name: 'push-to-talk shortcut', run: () => void setTimeout(registerPushToTalk, 2000) },
  { name: 'focus of the orb window' },
  { name: 'notes-vault mirror' },
  { name: 'heap watch', run: startHeapWatch },
  { name: 'connections end with the application' },
  { name: 'dock activation', run: () => app.on('activate', openMainWindow) },
]

async function initialise(): Promise<void> {
  // Kept in one place so that success and failure are reported under the same name and label.
  const [name, label] = ['vault-migrations', 'MOUNTING VAULT + MIGRATIONS'] as const
  try {
    const failure = storageFailure()
    // Thrown as it is, not wrapped: `sentenceFor` in `failure.ts` recognises this error by
    // identity and then shows its message without further advice.
    if (failure) throw failure
    await runSteps(initialisation)
  } catch (error) {
    reportBootCheck(name, label, false, (error as Error).message)
    // Without this, `runSteps` would take the step as done and go on to open a window over storage
    // that isn't ready.
    throw error
  }
  // Stands outside the `try`, so an error while reporting success isn't reported as a failed
  // initialisation.
  reportBootCheck(name, label, true, `db at ${DB_PATH}`)
}

function registerPushToTalk(): void {
  // Looks up the main window at each press, not once on registration, so the message goes to the
  // window that is there at that time.
  globalShortcut.register(PUSH_TO_TALK, () => push(getMainWindow(), 'chief:pttTrigger'))
}
