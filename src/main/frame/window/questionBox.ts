import { setTimeout as sleep } from 'node:timers/promises'
import { app, BrowserWindow, type BrowserWindowConstructorOptions, type Rectangle, screen } from 'electron'
import type { BoxAnswer, BoxQuestion } from '../../../contract/index.ts'
import { handleWithWindow, onReportWithWindow } from '../messages/index.ts'
import { keepInFront, showElsewhere } from './floatingWindow.ts'
import { getMainWindow, reviveOnce } from './mainWindow.ts'
import { openPageWindow } from './pageWindow.ts'
import { attachRendererLogForwarder } from './rendererLogs.ts'
import { keepTextSize, textZoom } from './textSize.ts'

// The system's own boxes can neither scroll nor set a value apart from the words around it.

const WIDTH = 560
/** The box grows with its text from the first height up to the second. What is longer scrolls in it. */
const HEIGHT = 220
const MOST_HEIGHT = 640
/** As much of the window below stays in sight. */
const MARGIN = 40

/** A box is closed with the window below it, just before that one or after. */
const TOGETHER_MS = 200

const DISMISSED: BoxAnswer = { isAgreed: false, isTicked: false }

interface Box {
  readonly question: BoxQuestion
  /** Whether the user was in another application when it opened. */
  readonly isElsewhere: boolean
  /** The part of the desktop in whose middle it stands. */
  readonly area: Rectangle
  settle(answer: BoxAnswer): void
}

const open = new Map<BrowserWindow, Box>()
/** The application closes its windows before it ends. That answers no question. */
let isEnding = false

/** Whether the application is closing its windows because it ends. */
export const isAppEnding = (): boolean => isEnding

/** Whether a window only asks something. It belongs to another one, and keeps nothing open. */
export const isQuestionBox = (window: BrowserWindow): boolean => open.has(window)

/** The questions that stand above all applications. One over a window of ours falls behind other applications with it. */
export const questionsInFront = (): BrowserWindow[] =>
  [...open]
    .filter(
      ([window, { isElsewhere }]) =>
        isElsewhere && !window.isDestroyed() && window.isVisible() && !window.isMinimized(),
    )
    .map(([window]) => window)

export function registerQuestionBoxes(): void {
  const boxOf = (window: BrowserWindow | null) => (window ? open.get(window) : undefined)
  handleWithWindow('question:get', window => boxOf(window)?.question ?? null)
  onReportWithWindow('question:drawn', (window, missing) => {
    const box = boxOf(window)
    if (!window || !box) return
    const { width, height } = window.getBounds()
    const wanted = height + missing * window.webContents.getZoomFactor()
    window.setBounds(placeIn(box.area, { width, height: wanted }))
    if (!box.isElsewhere) return window.show()
    // On Windows, lower levels lie behind what fills the screen. On macOS, higher ones cover the system's own boxes.
    keepInFront(window, process.platform === 'darwin' ? 'floating' : 'screen-saver')
    showElsewhere(window)
  })
  onReportWithWindow('question:answer', (window, answer) => boxOf(window)?.settle(answer))
  app.on('before-quit', event => {
    isEnding = true
    // Another listener may keep the application open.
    setImmediate(() => {
      isEnding = !event.defaultPrevented
    })
  })
}

/**
 * Asks the user in a box over the window that they are using, which takes no input meanwhile, or over the other
 * application that they are in. It belongs to no other page, so nothing but a person can answer it. Whoever closes the
 * window below has answered nothing, and is asked again.
 */
export async function askInBox(question: BoxQuestion, signal: AbortSignal): Promise<BoxAnswer> {
  for (;;) {
    const owner = windowInUse() ?? windowToReturnTo()
    const answer = await askOver(owner, question, signal)
    if (answer) return answer
    await sleep(TOGETHER_MS)
    if (!owner?.isDestroyed() || signal.aborted) return DISMISSED
    if (isEnding) return new Promise(() => {})
  }
}

/** The answer to a box; null if it was closed. */
function askOver(
  owner: BrowserWindow | null,
  question: BoxQuestion,
  signal: AbortSignal,
): Promise<BoxAnswer | null> {
  const area = owner?.getBounds() ?? screen.getDisplayNearestPoint(screen.getCursorScreenPoint()).workArea
  const isElsewhere = !owner?.isFocused()
  const window = openPageWindow({
    page: 'beside/question.html',
    bridge: 'question.cjs',
    options: {
      ...(owner && { parent: owner }),
      ...(isElsewhere ? ELSEWHERE : { modal: true, minimizable: false }),
      ...placeIn(area, { width: WIDTH * textZoom(), height: HEIGHT }),
      title: 'Confirm Action',
      show: false,
      maximizable: false,
      fullscreenable: false,
      autoHideMenuBar: true,
      backgroundColor: '#0C1016',
    },
  })
  attachRendererLogForwarder(window, 'question')
  keepTextSize(window)
  reviveOnce(window)
  return new Promise(resolve => {
    const withdraw = () => settle(DISMISSED)
    function settle(answer: BoxAnswer | null): void {
      if (!open.delete(window)) return
      signal.removeEventListener('abort', withdraw)
      if (!window.isDestroyed()) window.destroy()
      resolve(answer)
    }
    open.set(window, { question, isElsewhere, area, settle })
    signal.addEventListener('abort', withdraw)
    window.once('closed', () => isEnding || settle(null))
  })
}

/** Nothing may hang on a window of ours that the user may not see. */
const ELSEWHERE: BrowserWindowConstructorOptions = process.platform === 'darwin' ? { type: 'panel' } : {}

/** The window that the user is using; null while they are in another application. */
function windowInUse(): BrowserWindow | null {
  const window = BrowserWindow.getFocusedWindow()
  return window && !isQuestionBox(window) ? window : null
}

/** On Linux nothing is sure to stay in front, and a box of its own would soon lie behind the main window. */
function windowToReturnTo(): BrowserWindow | null {
  const window = process.platform === 'linux' ? getMainWindow() : null
  return window?.isVisible() ? window : null
}

/** A place in the middle of an area, a little above its centre. */
function placeIn(area: Rectangle, wanted: Pick<Rectangle, 'width' | 'height'>): Rectangle {
  const width = Math.round(Math.min(wanted.width, area.width - MARGIN))
  const height = Math.round(Math.min(wanted.height, MOST_HEIGHT, area.height - MARGIN))
  return {
    x: Math.round(area.x + (area.width - width) / 2),
    y: Math.round(area.y + (area.height - height) / 3),
    width,
    height,
  }
}
