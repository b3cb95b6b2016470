import { app, type BrowserWindow } from 'electron'
import { onReport, push } from '../../frame/messages/index.ts'
import { getMainWindow } from '../../frame/window/index.ts'
import { dispatchMeeting, meetingPhase } from './controller.ts'
import { isLive } from './state.ts'

/** If the page hangs, the end doesn't wait for it any longer than this. */
const LONGEST_WAIT_MS = 3000

let handOver = () => {}

/** Has the page send what it is still recording. Otherwise up to half a minute would be missing. */
function lastWords(): Promise<void> {
  const { promise, resolve } = Promise.withResolvers<void>()
  handOver = resolve
  setTimeout(resolve, LONGEST_WAIT_MS)
  push(getMainWindow(), 'meeting:captureStop')
  return promise
}

const stop = (reason: 'user' | 'quit') => dispatchMeeting({ type: 'stop', at: Date.now(), reason })

/** A meeting ends with the application, and with the window whose page hears it. */
export function endWithWindow(): void {
  onReport('meeting:captureStopped', () => handOver())
  app.on('before-quit', event => {
    // The end was already held up, to ask the user about work under way.
    if (event.defaultPrevented || !isLive(meetingPhase())) return
    event.preventDefault()
    void lastWords().then(() => {
      stop('quit')
      app.quit()
    })
  })
  app.on('browser-window-created', (_event, window) => holdForLastWords(window))
}

function holdForLastWords(window: BrowserWindow): void {
  let isLeaving = false
  window.on('close', event => {
    // The user can close it a second time, and then it doesn't wait.
    if (isLeaving || event.defaultPrevented || window !== getMainWindow() || !isLive(meetingPhase())) return
    isLeaving = true
    event.preventDefault()
    void lastWords().then(() => window.isDestroyed() || window.close())
  })
  window.on('closed', () => {
    if (!getMainWindow()) stop('user')
  })
}
