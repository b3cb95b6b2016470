import { app } from 'electron'
import { getAppPref, setAppPref } from '../storage/index.ts'

const COUNT = 'notifBadgeCount'

export const getBadgeCount = (): number => Number.parseInt(getAppPref(COUNT) ?? '', 10) || 0

/** Stored, and shown where the system has a place for it. */
export function setBadgeCount(count: number): void {
  if (!Number.isSafeInteger(count)) throw new TypeError('The badge shows whole numbers')
  const shown = Math.max(0, count)
  setAppPref(COUNT, String(shown))
  app.setBadgeCount(shown)
}
