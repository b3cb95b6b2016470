import { setTimeout as sleep } from 'node:timers/promises'
import type { ControlTarget, DisplayInfo, FrontmostApp, ScreenRect } from '../../../contract/index.ts'
import type { ActivationResult } from './adapter.ts'
import { getDisplayMap } from './displays.ts'
import type { WindowInfo } from './windowList.ts'

// What macOS and Windows do in the same way with displays, windows and the applications that own them.

const CHECKS = 5
const CHECK_EVERY_MS = 300

export function displayInfos(): DisplayInfo[] {
  const { displays, primaryIndex } = getDisplayMap()
  return displays.map(({ id, bounds, scaleFactor }, index) => ({
    id,
    bounds,
    scaleFactor,
    primary: index === primaryIndex,
  }))
}

export const targetIdOf = ({ bundleId, ownerName, pid }: WindowInfo): string =>
  bundleId ?? `${ownerName}:${pid}`

export function targetsIn(windows: readonly WindowInfo[]): ControlTarget[] {
  const byId = Map.groupBy(windows, targetIdOf)
  return [...byId].map(([appId, own]) => ({
    appId,
    name: own[0]?.ownerName ?? '',
    pid: own[0]?.pid ?? 0,
    windows: own.map(({ title, bounds, isOnscreen }) => ({ title, bounds, isOnscreen })),
  }))
}

/** Where an application's window is. The index counts only windows on the screen, or all if there are none. */
export function boundsOf(targets: readonly ControlTarget[], idOrName: string, index = 0): ScreenRect | null {
  const { windows = [] } = targets.find(({ appId, name }) => appId === idOrName || name === idOrName) ?? {}
  const shown = windows.filter(({ isOnscreen }) => isOnscreen)
  const pool = shown.length > 0 ? shown : windows
  return (pool[index] ?? pool[0])?.bounds ?? null
}

/**
 * Whether an application has really come to the front. A system may refuse that and give no error, so it is measured.
 */
export async function checkActivation(
  appId: string,
  getFrontmost: () => Promise<FrontmostApp | null>,
): Promise<ActivationResult> {
  let measured: string | null = null
  for (let check = 0; check < CHECKS; check++) {
    await sleep(CHECK_EVERY_MS)
    measured = (await getFrontmost())?.appId ?? null
    if (measured === appId) return { ok: true, measuredFrontmost: appId }
  }
  const reason = `Activation of '${appId}' did not take: measured frontmost is '${measured ?? 'unmeasurable'}'`
  return { ok: false, measuredFrontmost: measured, reason }
}
