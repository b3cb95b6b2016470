import { app, BrowserWindow, type Event, globalShortcut } from 'electron'
import { captureForUser } from '../../frame/desktopAccess/index.ts'
import { getControlConfig } from '../../frame/settings/index.ts'
import { openMainWindow } from '../../frame/window/index.ts'
import { unlessAborted } from '../../frame/work/index.ts'
import { endWithEscape } from '../singleActions/index.ts'
import { closeActingLine, hideActingLine, showActingLine } from './actingLine.ts'
import { broadcast } from './news.ts'
import { saveScreenshot } from './recording.ts'
import { refuseBannedSite } from './target.ts'
import { type ActiveCuTask, type PauseSignal, STOPPED, stopActiveTask } from './task.ts'

// A task either acts, and then Escape ends it from anywhere, or it waits for its user, whose keys are their own.

const FRAME_EVERY_MS = 1000

let acting: { readonly taskId: string; readonly end: () => void } | null = null

/** Says that the task acts, or goes on acting after a step: the line on the screen follows the target's window. */
export function showActing(task: ActiveCuTask): void {
  const { taskId, targetName, window } = task
  if (!acting) {
    const giveEscapeBack = endWithEscape(stopActiveTask)
    const film = getControlConfig().recordingMode === 'video' ? startFilm(task) : undefined
    const end = () => {
      giveEscapeBack()
      clearInterval(film)
    }
    acting = { taskId, end }
    keepOutOfPictures(true)
    broadcast('cu:acting', { taskId, isActing: true, endsWithEscape: hasEscape() })
  }
  showActingLine({ targetName, endsWithEscape: hasEscape() }, window)
}

/**
 * Our own windows may stand beside the other application's, and not every provider may read what agents have done there.
 */
function keepOutOfPictures(areKeptOut: boolean): void {
  for (const window of BrowserWindow.getAllWindows()) window.setContentProtection(areKeptOut)
  if (areKeptOut) app.on('browser-window-created', protectNew)
  else app.off('browser-window-created', protectNew)
}
const protectNew = (_event: Event, window: BrowserWindow) => window.setContentProtection(true)

/** Whether Escape ends the task. Another application may have taken the key. */
const hasEscape = () => globalShortcut.isRegistered('Escape')

function pause(): void {
  if (!acting) return
  const { taskId, end } = acting
  acting = null
  end()
  keepOutOfPictures(false)
  hideActingLine()
  broadcast('cu:acting', { taskId, isActing: false, endsWithEscape: false })
}

export function stopActing(): void {
  pause()
  closeActingLine()
}

/**
 * Takes a picture now and then, but none of a site that is closed to Kaelo. A browser may name the next page while the
 * last one is still on the screen, so a picture counts only if the check before it has passed as well.
 */
function startFilm(task: ActiveCuTask): ReturnType<typeof setInterval> {
  let isBusy = false
  let mayBeSeen = true
  return setInterval(async () => {
    if (isBusy) return
    isBusy = true
    const moment = Date.now()
    try {
      const { screenshotB64 } = await captureForUser(task.window)
      await refuseBannedSite(task)
      // The task may have ended meanwhile, and its pictures may be gone.
      if (mayBeSeen && !task.signal.aborted) {
        saveScreenshot(task.taskId, task.iteration, screenshotB64, moment)
      }
      mayBeSeen = true
    } catch (error) {
      mayBeSeen = false
      console.warn('[CU:recording] A picture is missing:', error)
    }
    isBusy = false
  }, FRAME_EVERY_MS)
}

/** Waits for what only the user can give. `stopped` is what is reported if they stop the task meanwhile. */
export async function awaitUser<T>(task: ActiveCuTask, stopped: string, word: Promise<T>): Promise<T> {
  task.whenStopped = stopped
  pause()
  try {
    const given = await unlessAborted(word, task.signal)
    showActing(task)
    return given
  } finally {
    task.whenStopped = STOPPED
  }
}

/** Waits at the task's card, which may lie behind the other application. */
export async function awaitCard(task: ActiveCuTask, stopped: string): Promise<PauseSignal> {
  const { promise, resolve } = Promise.withResolvers<PauseSignal>()
  task.hear = signal => {
    task.hear = null
    resolve(signal)
  }
  openMainWindow()
  try {
    return await awaitUser(task, stopped, promise)
  } finally {
    task.hear = null
  }
}
