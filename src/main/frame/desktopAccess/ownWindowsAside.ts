import { setTimeout as sleep } from 'node:timers/promises'
import { app, BrowserWindow, type Event } from 'electron'
import type { ScreenRect } from '../../../contract/index.ts'
import { isOrbWindow, keepOutOfSight } from '../orb/index.ts'
import { unlessAborted } from '../work/index.ts'

// Since macOS 15, windows are in every picture of the screen, however they are protected. They may show what not every
// provider may read, and hide what a model has to see.

/** The system needs a moment until a window is out of sight. */
const GONE_MS = 50
/** Pictures often come in a row, for which our windows go only once. */
const REST_MS = 250
/** The system can leave a picture out for good. Our windows come back all the same, and a later one counts no more. */
const LONGEST_MS = 20_000

/** What the opacity of our windows is otherwise. */
const aside = new Map<BrowserWindow, number>()
let pictures = 0
let back: ReturnType<typeof setTimeout> | undefined

/** Takes a picture of a display while none of our windows is seen there. */
export async function withoutOwnWindows<T>(display: ScreenRect, take: () => Promise<T>): Promise<T> {
  if (process.platform !== 'darwin') return take()
  // A new window gets its place only after this event.
  const hideNew = (_event: Event, window: BrowserWindow) => hide(window)
  clearTimeout(back)
  pictures++
  app.on('browser-window-created', hideNew)
  try {
    for (const window of BrowserWindow.getAllWindows()) {
      if (overlap(window.getBounds(), display)) hide(window)
    }
    await sleep(GONE_MS)
    return await unlessAborted(take(), AbortSignal.timeout(LONGEST_MS))
  } finally {
    app.off('browser-window-created', hideNew)
    pictures--
    if (pictures === 0) back = setTimeout(showAgain, REST_MS)
  }
}

function hide(window: BrowserWindow): void {
  if (aside.has(window)) return
  aside.set(window, window.getOpacity())
  if (isOrbWindow(window)) keepOutOfSight(true)
  else window.setOpacity(0)
}

function showAgain(): void {
  for (const [window, opacity] of aside) {
    if (window.isDestroyed()) continue
    if (isOrbWindow(window)) keepOutOfSight(false)
    else window.setOpacity(opacity)
  }
  aside.clear()
}

const overlap = (one: ScreenRect, other: ScreenRect): boolean =>
  one.x < other.x + other.width &&
  other.x < one.x + one.width &&
  one.y < other.y + other.height &&
  other.y < one.y + one.height
