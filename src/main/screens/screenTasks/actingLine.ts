import { type BrowserWindow, screen } from 'electron'
import type { CuActingLine, ScreenRect } from '../../../contract/index.ts'
import { centreOf, letClicksThrough } from '../../frame/desktopAccess/index.ts'
import { openFloatingWindow } from '../../frame/window/index.ts'

// Whatever the user looks at, they see that a task acts and how to end it.

const HEIGHT = 36

let line: { readonly window: BrowserWindow; readonly says: string } | null = null
let isActing = false

/** Along the lower edge of the display on which the task works. */
export function showActingLine(content: CuActingLine, target: ScreenRect): void {
  const { x, y } = centreOf(target)
  const { workArea } = screen.getDisplayNearestPoint({ x: Math.round(x), y: Math.round(y) })
  const place = { ...workArea, y: workArea.y + workArea.height - HEIGHT, height: HEIGHT }
  const says = JSON.stringify(content)
  if (line?.says !== says) closeActingLine()
  isActing = true
  if (line) {
    line.window.setBounds(place)
    line.window.showInactive()
  } else {
    line = { window: open(content, place), says }
  }
}

/** While the task waits for the user it doesn't act; the line comes back with the next action. */
export function hideActingLine(): void {
  isActing = false
  line?.window.hide()
}

export function closeActingLine(): void {
  line?.window.destroy()
  line = null
}

function open(content: CuActingLine, place: ScreenRect): BrowserWindow {
  const options = { title: 'Kaelo works', ...place }
  const window = openFloatingWindow({ page: 'beside/acting.html', content, options }, 'acting')
  letClicksThrough(window)
  // Keeps the line out of screenshots: the model has to see what lies beneath.
  window.setContentProtection(true)
  window.once('ready-to-show', () => isActing && window.showInactive())
  // At the application's end, the window can close before the task has ended.
  window.once('closed', () => {
    line = null
  })
  return window
}
