import type { FrontmostApp, ScreenRect } from '../../../contract/index.ts'
import {
  type AddressableElement,
  type CaptureTransform,
  captureForModel,
  distinct,
  type ElementSnapshot,
  getPlatformAdapter,
  smallPicture,
} from '../../frame/desktopAccess/index.ts'
import { parkOrbForTask } from '../../frame/orb/index.ts'
import {
  type ApprovedPage,
  browserForBundleId,
  type PageElement,
  type PageSnapshot,
  snapshotPage,
} from '../../services/browser/index.ts'
import { showActing } from './acting.ts'
import { CU_LIMITS } from './limits.ts'
import { saveScreenshot } from './recording.ts'
import {
  bringTargetToFront,
  isTargetInFront,
  refuseBannedAddress,
  refuseBannedSite,
  type TargetWindow,
  windowsOf,
} from './target.ts'
import { type ActiveCuTask, TaskEnd, withTimeLimit } from './task.ts'
import type { MeasuredState } from './types.ts'

// What a task sees before each turn.

export interface Seen {
  /** The target's, the front one first. */
  readonly windows: readonly TargetWindow[]
  readonly screenshotB64: string
  readonly screenshotPath: string
  /** A small picture for the task's card. */
  readonly thumbB64: Promise<string>
  readonly transform: CaptureTransform
  readonly isInFront: boolean
  readonly ax: MeasuredState
  /** What can be used by its number: controls of the application or, in a browser that tells, elements of the page. */
  readonly elements?: readonly (AddressableElement | PageElement)[]
  /** The page that is shown, if the target is a browser that tells. */
  readonly page?: ApprovedPage
}

const STEP_MS = CU_LIMITS.STARTUP_STEP_TIMEOUT_MS

export async function observe(task: ActiveCuTask): Promise<Seen> {
  const listWindows = () => withTimeLimit(task, 'windowBounds', STEP_MS, () => windowsOf(task.targetApp))
  const [frontmost, found] = await Promise.all([bringTargetToFront(task), listWindows()])
  // A minimised window has been brought back by now, and is found at the second look.
  const windows = found.length > 0 ? found : await listWindows()
  const [front] = windows
  if (!front) throw new TaskEnd('HALTED', `“${task.targetName}” has no window on the screen any more.`)
  followWindow(task, front.bounds)
  const [{ screenshotB64, transform }, ax] = await Promise.all([
    withTimeLimit(task, 'capture', CU_LIMITS.CAPTURE_TIMEOUT_MS, () => captureForModel(front.bounds)),
    measure(task, frontmost),
  ])
  // The site is checked after the picture is taken: one that has come up in between must not reach the model either.
  const [listed] = await Promise.all([gatherElements(task), refuseBannedSite(task)])
  const screenshotPath = saveScreenshot(task.taskId, task.iteration, screenshotB64)
  const thumbB64 = smallPicture(screenshotPath).catch(() => '')
  const isInFront = isTargetInFront(task, frontmost)
  return { windows, screenshotB64, screenshotPath, thumbB64, transform, isInFront, ax, ...listed }
}

function followWindow(task: ActiveCuTask, window: ScreenRect): void {
  task.window = window
  parkOrbForTask(window)
  showActing(task)
}

async function measure(task: ActiveCuTask, frontmost: FrontmostApp | null): Promise<MeasuredState> {
  const adapter = getPlatformAdapter()
  const step = <T>(name: string, op: () => Promise<T>) => withTimeLimit(task, name, STEP_MS, op)
  const [keyWindow, { modal }, focused] = await Promise.all([
    step('getKeyWindow', () => adapter.getKeyWindow()),
    step('getModalState', () => adapter.getModalState(task.targetApp)),
    step('getFocusedElement', () => adapter.getFocusedElement()),
  ])
  return {
    frontmost: frontmost?.appId ?? null,
    keyWindowTitle: keyWindow?.title ?? null,
    modalPresent: modal,
    focusedRole: focused.supported ? focused.role : null,
    focusedValue: focused.supported ? focused.value : null,
  }
}

/**
 * Lists the controls that the model can address by number. Many applications list none, and then it uses the pointer.
 */
async function gatherElements(task: ActiveCuTask): Promise<Pick<Seen, 'elements' | 'page'>> {
  const { targetApp } = task
  const browser = browserForBundleId(targetApp)?.name
  const kind = browser ? `page ${browser}` : `native ${targetApp}`
  const list = (): Promise<PageSnapshot | ElementSnapshot> =>
    browser ? snapshotPage({ browser }, task.signal) : getPlatformAdapter().snapshotElements(targetApp)
  const listed = await withTimeLimit(task, 'elements', STEP_MS, list)
  if (!listed.ok) {
    console.log(`[CU:elements] ${kind} can’t be listed: ${listed.error}`)
    return {}
  }
  console.log(`[CU:elements] ${kind} → ${listed.elements.length} element(s)`)
  // Of several that look the same, the model points at the one that it means.
  const elements = distinct<AddressableElement | PageElement>(listed.elements)
  if (!('url' in listed)) return { elements }
  refuseBannedAddress(listed.url)
  return { elements, page: { browser: listed.browser, url: listed.url } }
}
