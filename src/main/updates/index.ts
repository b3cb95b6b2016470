import { handle } from '../messages/index.ts'
import { getAutoUpdateEnabled, setAutoUpdateEnabled } from '../settings/index.ts'
import { logToDisk } from '../storage/index.ts'
import { getMainWindow } from '../window/index.ts'
import { isAppBusy } from '../work/index.ts'
import { initAutoUpdater } from './updater.ts'

/** Begins once the page is there: the first check can end within moments, and its news comes only once. */
export function startUpdater(): void {
  getMainWindow()?.webContents.once('did-finish-load', () =>
    initAutoUpdater({ log, isBusy: isAppBusy, isAutomatic: getAutoUpdateEnabled }),
  )
}

function log(message: string): void {
  console.log(message)
  logToDisk(message)
}

/** The setting exists in every build; the updater registers its own channels where it runs. */
export function registerUpdateSettingHandlers(): void {
  handle('update:getAutoUpdate', getAutoUpdateEnabled)
  handle('update:setAutoUpdate', setAutoUpdateEnabled)
}
