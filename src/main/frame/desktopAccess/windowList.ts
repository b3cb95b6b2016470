import { execFile } from 'node:child_process'
import { screen } from 'electron'
import type { ScreenRect } from '../../../contract/index.ts'
import { fold } from '../../../contract/words.ts'
import { ExplainedError } from '../errors/index.ts'
import { centreOf, displayForPoint, displayIndexForId, getDisplayMap } from './displays.ts'
import { dWindows } from './mac/dispatch.ts'
import { MAC_SWIFT_SCRIPT } from './mac/listing.ts'
import { howToAllow, maySeeScreen } from './permissions.ts'
import { unsupportedMessage } from './platforms.ts'
import { runPowerShell } from './powershell.ts'
import { WINDOW_LISTING } from './windows/scripts.ts'

/** A window of any application. */
export interface WindowInfo {
  readonly ownerName: string
  /** Null on other systems than macOS. */
  readonly bundleId: string | null
  readonly pid: number
  readonly title: string
  readonly bounds: ScreenRect
  readonly isOnscreen: boolean
  /** The display with the window's centre. */
  readonly displayId: number | null
}

export type WindowLocation =
  | {
      readonly found: true
      readonly window: WindowInfo
      /** This and the next are -1 if no window is on the screen. */
      readonly displayId: number
      readonly displayIndex: number
      readonly needsSpaceSwitch: boolean
    }
  | { readonly found: false; readonly reason: 'not_running'; readonly message: string }

const MIN_UNTITLED_WINDOW_DIM = 100
const MOST_OUTPUT = 4 * 1024 * 1024

interface Listed {
  readonly ownerName?: string
  readonly processName?: string
  readonly bundleId?: string | null
  readonly pid: number
  readonly title: string
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly isOnscreen?: boolean
  readonly visible?: boolean
  readonly layer?: number
}

export async function listWindows(): Promise<WindowInfo[]> {
  if (process.platform === 'darwin') return (await listOnMac()).filter(isRealWindow).map(asWindow)
  if (process.platform === 'win32') {
    return (JSON.parse(await runPowerShell(WINDOW_LISTING, 8000)) as Listed[]).map(each =>
      asWindow({ ...each, ...screen.screenToDipRect(null, each) }),
    )
  }
  throw new ExplainedError(
    unsupportedMessage('Listing the windows of other applications', ['darwin', 'win32']),
  )
}

/**
 * Lists the windows on macOS. If the helper program fails, `swift` is tried; if that fails too, the user is told what
 * is wrong with the program.
 */
async function listOnMac(): Promise<readonly Listed[]> {
  try {
    return (await dWindows()) as Listed[]
  } catch (error) {
    return runSwift(MAC_SWIFT_SCRIPT).then(JSON.parse, () => {
      throw error
    })
  }
}

function runSwift(program: string): Promise<string> {
  const options = { timeout: 5000, killSignal: 'SIGKILL', maxBuffer: MOST_OUTPUT } as const
  return new Promise((resolve, reject) => {
    execFile('swift', ['-e', program], options, (error, output) => (error ? reject(error) : resolve(output)))
  })
}

/**
 * Whether this is a window that users know as one. Menus, the Dock and hidden helpers have no title, or lie on a layer
 * of their own.
 */
const isRealWindow = ({ layer, title, width, height }: Listed) =>
  layer === 0 && (title !== '' || Math.min(width, height) >= MIN_UNTITLED_WINDOW_DIM)

function asWindow(listed: Listed): WindowInfo {
  const { ownerName, processName = '', bundleId = null, pid, title, x, y, width, height } = listed
  const bounds = { x, y, width, height }
  const isOnscreen = listed.isOnscreen ?? listed.visible ?? false
  const centre = centreOf(bounds)
  const displayId = isOnscreen ? (displayForPoint(centre.x, centre.y)?.id ?? null) : null
  return { ownerName: ownerName ?? processName, bundleId, pid, title, bounds, isOnscreen, displayId }
}

/**
 * A name as people say it: for them, it is "Excel". But "Google Calendar" is a page, and "Calendar" another application.
 * Browsers also write signs into their names that nobody sees.
 */
const nameOf = (text: string) =>
  fold(text.replace(/\p{Default_Ignorable_Code_Point}/gu, '')).replace(
    /^(microsoft|google(?= chrome)|mozilla|adobe) /,
    '',
  )

const isCalled = ({ bundleId, ownerName }: WindowInfo, target: string) =>
  bundleId?.toLowerCase() === target.toLowerCase() || nameOf(ownerName) === nameOf(target)

/** On Windows, Word's process is called "WINWORD", and its window "Letter - Word". */
const endsWith = ({ bundleId, title }: WindowInfo, target: string) =>
  bundleId === null && nameOf(title.split(/ [-–—|] /).at(-1) ?? '') === nameOf(target)

/** Zoom calls itself "zoom.us", and Photoshop "Adobe Photoshop 2026". */
const isLonger = ({ ownerName }: WindowInfo, target: string) =>
  nameOf(ownerName.replace(/\.[a-z]+$| 20\d\d$/i, '')) === nameOf(target)

/** The windows of an application that people or models name loosely. One that is called just so goes before the others. */
export function windowsCalled(windows: readonly WindowInfo[], target: string): readonly WindowInfo[] {
  const found = [isCalled, endsWith, isLonger].map(fits => windows.filter(window => fits(window, target)))
  return found.find(({ length }) => length > 0) ?? []
}

export const preferTitled = (windows: readonly WindowInfo[]): WindowInfo[] => [
  ...windows.filter(({ title }) => title),
  ...windows.filter(({ title }) => !title),
]

/** An addition to "not found": without the permission, macOS doesn't tell the names of windows. */
const missingPermission = () => (maySeeScreen() ? '' : ` If it is open, ${howToAllow('Screen Recording')}`)

export async function locateWindow(target: string): Promise<WindowLocation> {
  const windows = preferTitled(windowsCalled(await listWindows(), target))
  const [first] = windows
  if (!first) {
    const message = `${target} isn't running. Open it and ask me again.${missingPermission()}`
    return { found: false, reason: 'not_running', message }
  }
  const shown = windows.find(({ isOnscreen }) => isOnscreen)
  if (!shown) return { found: true, window: first, displayId: -1, displayIndex: -1, needsSpaceSwitch: true }
  const { displays, primaryIndex } = getDisplayMap()
  const displayId = shown.displayId ?? displays[primaryIndex]?.id ?? -1
  const displayIndex = displayIndexForId(displayId)
  return { found: true, window: shown, displayId, displayIndex, needsSpaceSwitch: false }
}
