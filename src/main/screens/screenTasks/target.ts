import type { ControlTarget, FrontmostApp } from '../../../contract/index.ts'
import { getPlatformAdapter } from '../../frame/desktopAccess/index.ts'
import { isBannedTitle, isConstitutionallyBannedTarget } from '../../records/governance/index.ts'
import { addressInFront, hostOf, isBrowser } from '../../services/browser/index.ts'
import { CU_LIMITS } from './limits.ts'
import { type ActiveCuTask, TaskEnd, withTimeLimit } from './task.ts'

// The application that a task works in, as it is right now, and whether that may be seen.

export type TargetWindow = ControlTarget['windows'][number]

const STEP_MS = CU_LIMITS.STARTUP_STEP_TIMEOUT_MS

/** The target's windows on the screen, from front to back. */
export async function windowsOf(appId: string): Promise<readonly TargetWindow[]> {
  const targets = await getPlatformAdapter().listTargets()
  return targets.find(target => target.appId === appId)?.windows.filter(({ isOnscreen }) => isOnscreen) ?? []
}

export const isTargetInFront = ({ targetApp }: ActiveCuTask, front: FrontmostApp | null): boolean =>
  front !== null && (front.appId === targetApp || front.appName.toLowerCase() === targetApp.toLowerCase())

/**
 * Brings the target to the front. Answers which application is there in the end, since a system may refuse without
 * saying so.
 */
export async function bringTargetToFront(task: ActiveCuTask): Promise<FrontmostApp | null> {
  const adapter = getPlatformAdapter()
  for (let tries = 0; ; tries++) {
    const front = await withTimeLimit(task, 'getFrontmost', STEP_MS, () => adapter.getFrontmost())
    if (isTargetInFront(task, front) || tries === CU_LIMITS.MAX_ACTIVATION_RETRIES) return front
    await withTimeLimit(task, 'activateTarget', STEP_MS, () => adapter.activateTarget(task.targetApp))
  }
}

/** The address of the page that a browser shows; null if it doesn't tell. */
export const learnAddress = (task: ActiveCuTask): Promise<string | null> =>
  withTimeLimit(task, 'address', STEP_MS, () => addressInFront(task.targetApp, task.signal))

/** Ends the task if a site is open that Kaelo must never use. This comes before anything of it reaches the model. */
export async function refuseBannedSite(task: ActiveCuTask): Promise<void> {
  if (!isBrowser(task.targetApp)) return
  const address = await learnAddress(task)
  if (address !== null) return refuseBannedAddress(address)
  const [front] = await windowsOf(task.targetApp)
  refuseBanned(front?.title ?? '', isBannedTitle)
}

export const refuseBannedAddress = (address: string): void =>
  refuseBanned(hostOf(address) ?? '', isConstitutionallyBannedTarget)

function refuseBanned(site: string, isBanned: (site: string) => boolean): void {
  if (!isBanned(site)) return
  throw new TaskEnd(
    'HALTED',
    `The browser shows “${site}”, which deals with money or passwords. Agents may never look into it or use it.`,
  )
}
