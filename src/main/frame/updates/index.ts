import { app } from 'electron'
import { ExplainedError } from '../errors/index.ts'
import { handle, handleOk } from '../messages/index.ts'
import { getAutoUpdateEnabled, setAutoUpdateEnabled } from '../settings/index.ts'
import { printAndLog } from '../storage/index.ts'
import { getMainWindow } from '../window/index.ts'
import { isAppBusy, mayEnd } from '../work/index.ts'
import { restartApp } from './restart.ts'
import { initAutoUpdater } from './updater.ts'

export { restartApp }

/** What users read who look for updates when there is no updater. */
const NO_UPDATER = {
  disabled: 'This version of DuvevOV doesn’t look for updates.',
  'dev-build': 'Only an installed DuvevOV looks for updates. This one runs from its sources.',
  'load-failed': 'The updater could not start. The application log says why.',
  'feed-failed': 'The updater could not start. The application log says why.',
} as const

let whyNone: string | null = null

/**
 * Starts the updater once the page is there. The first check can be over within moments, and its result is told only
 * once.
 */
export function startUpdater(): void {
  getMainWindow()?.webContents.once('did-finish-load', async () => {
    const start = await initAutoUpdater({ log, isBusy: isAppBusy, isAutomatic: getAutoUpdateEnabled })
    if (start.started) return
    const error = NO_UPDATER[start.reason]
    whyNone = error
    handle('update:check', () => ({ ok: false, error }))
  })
}

const log = (message: string) => printAndLog('log', message)

/** Channels for the setting and the restart, which every build has. The updater adds its own where it runs. */
export function registerUpdateSettingHandlers(): void {
  // Where it can't run at all, that is known before it was to start.
  handle('update:whyNone', () => whyNone ?? (app.isPackaged ? null : NO_UPDATER['dev-build']))
  handle('update:getAutoUpdate', getAutoUpdateEnabled)
  handle('update:setAutoUpdate', setAutoUpdateEnabled)
  handle('app:quit', () => app.quit())
  handleOk('app:restart', async () => {
    if (!(await mayEnd('restart'))) {
      throw new ExplainedError(
        'DuvevOV was not restarted, since work is under way. Restart it once that has ended.',
      )
    }
    restartApp()
  })
}
