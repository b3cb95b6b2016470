import { app, type BrowserWindow } from 'electron'
import { onReport, push } from '../../frame/messages/index.ts'
import { clipLine } from '../../frame/text/index.ts'
import { getMainWindow } from '../../frame/window/index.ts'
import { mayClose } from '../../frame/work/index.ts'
import { dispatchMeeting, meetingPhase, snapshot } from './controller.ts'
import { isLive } from './state.ts'

/** If the page hangs, the end doesn't wait for it any longer than this. */
const LONGEST_WAIT_MS = 3000

const STAYS_OPEN = 'DuvevOV hears a meeting only while this window is open. You can minimise it instead.'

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
    // The user can close it again after they have agreed, and then it doesn't wait.
    if (isLeaving || event.defaultPrevented || window !== getMainWindow() || !isLive(meetingPhase())) return
    event.preventDefault()
    const message = `End the recording of “${clipLine(snapshot().title, 80)}”?`
    void mayClose(window, { message, detail: STAYS_OPEN, goOn: 'End the recording' }).then(async may => {
      if (!may) return
      isLeaving = true
      await lastWords()
      if (!window.isDestroyed()) window.close()
    })
  })
  window.on('closed', () => {
    if (!getMainWindow()) stop('user')
  })
}
