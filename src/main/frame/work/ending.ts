import { app, BrowserWindow, type Event, type MessageBoxOptions, powerMonitor } from 'electron'
import { isOrbComingBack } from '../orb/index.ts'
import { askUser, bringToFront, comeForward, getMainWindow, isQuestionBox } from '../window/index.ts'
import { isAppBusy, workUnderWay } from './underWay.ts'

const QUESTIONS = {
  quit: { message: 'Quit DuvevOV while it is at work?', goOn: 'Quit anyway' },
  restart: { message: 'Restart DuvevOV while it is at work?', goOn: 'Restart anyway' },
  workspace: { message: 'Open another workspace while DuvevOV is at work?', goOn: 'Open it anyway' },
} as const

const GO_ON = 0
const CANCEL = 1
/** More would make the box higher than a small screen. */
const MOST_NAMED = 8
/** On macOS, another application can cancel a shutdown, and nobody tells of that. */
const LONGEST_SHUTDOWN_MS = 2 * 60_000

/** The user has agreed to the end, or the system demands it and can't be kept waiting. */
let isEndDecided = false
let isAsking = false

/** Whether the application may end now, with whatever is under way. The user is asked at most once. */
export async function mayEnd(reason: keyof typeof QUESTIONS): Promise<boolean> {
  if (isEndDecided || !isAppBusy()) return true
  const names = workUnderWay().map(({ name }) => `• ${name}`)
  const more = names.length - MOST_NAMED
  const detail = [
    'This would end unfinished:',
    ...names.slice(0, MOST_NAMED),
    ...(more > 0 ? [`and ${more} more`] : []),
  ].join('\n')
  // After ⌘H no window is visible, nor would a question be.
  const below = openWindows().find(window => window.isFocusable()) ?? getMainWindow()
  isEndDecided = await ask({ ...QUESTIONS[reason], detail }, below)
  return isEndDecided
}

/** Whether a window may close with which some work ends. Nobody is asked once the whole application ends. */
export const mayClose = async (window: BrowserWindow, question: Question): Promise<boolean> =>
  isEndDecided || ask(question, window)

interface Question extends Pick<MessageBoxOptions, 'message' | 'detail'> {
  readonly goOn: string
}

/** While one question is open, there is no other. */
async function ask({ goOn, ...question }: Question, below: BrowserWindow | null): Promise<boolean> {
  if (isAsking) return false
  isAsking = true
  try {
    // Whoever quits from the Dock or taskbar may be elsewhere, and wouldn't see the question.
    if (!BrowserWindow.getFocusedWindow()) {
      if (below) bringToFront(below)
      else if (process.platform === 'darwin') comeForward()
    }
    const buttons = [goOn, 'Cancel']
    const options = { type: 'warning', ...question, buttons, defaultId: CANCEL, cancelId: CANCEL } as const
    const { response } = await askUser({ ...options, noLink: true }, below)
    return response === GO_ON
  } finally {
    isAsking = false
  }
}

/** From now on, the user is asked before a click ends work under way. */
export function askBeforeTheEnd(): void {
  powerMonitor.on('shutdown', () => {
    isEndDecided = true
    setTimeout(() => {
      isEndDecided = false
    }, LONGEST_SHUTDOWN_MS).unref()
  })
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) {
    process.prependListener(signal, () => {
      isEndDecided = true
      app.quit()
    })
  }
  app.on('before-quit', holdWhileAtWork)
  app.on('browser-window-created', (_event, window) => {
    window.on('close', event => {
      const isLast = !isOrbComingBack() && openWindows().every(open => open === window)
      // On macOS the application, and its work, goes on without a window.
      if (isLast && process.platform !== 'darwin') holdWhileAtWork(event)
    })
  })
}

/** Some windows are never shown, such as those in which pages of the web are read. One that is minimised isn't visible. */
const openWindows = () =>
  BrowserWindow.getAllWindows().filter(
    window => (window.isVisible() || window.isMinimized()) && !isQuestionBox(window),
  )

function holdWhileAtWork(event: Event): void {
  if (isEndDecided || !isAppBusy()) return
  event.preventDefault()
  void mayEnd('quit').then(may => {
    if (may) app.quit()
  })
}
