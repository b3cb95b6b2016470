/*
 * Ties four message channels to the scan, the library list and the two file choosers, with a
 * fallback answer for all but the library.
 */
import { handle, handleOr } from '../../frame/messages/index.ts'
import { locateApp, registerApp } from './choose.ts'
import { APP_LIBRARY } from './library.ts'
import { scanInstalledApps } from './scan.ts'

export function registerAppHandlers(): void {
  handleOr('apps:scan', () => [], scanInstalledApps)
  handle('apps:library', () => [...APP_LIBRARY])
  handleOr('apps:locate', () => null, locateApp)
  handleOr('apps:registerManual', error => ({ error }), registerApp)
}
