import { type BrowserWindow, type Input, Menu, type MenuItemConstructorOptions } from 'electron'
import { getAppPref, setAppPref } from '../storage/index.ts'

const PREF = 'text_size'
/** In levels of the browser. Each makes everything 1.2 times as large. */
const STEP = 0.5
const LEAST = -3
/** Twice as large. */
const MOST = Math.log(2) / Math.log(1.2)

type Change = 'larger' | 'smaller' | 'usual'

const KEYS: Readonly<Record<string, Change>> = {
  '+': 'larger',
  '=': 'larger',
  '-': 'smaller',
  _: 'smaller',
  '0': 'usual',
}

const followers = new Set<BrowserWindow>()

/**
 * Gives a window's text the size that the user has last chosen, and lets them change it with the keys that browsers
 * have for that.
 */
export function keepTextSize(window: BrowserWindow): void {
  followers.add(window)
  window.on('closed', () => followers.delete(window))
  window.webContents.on('dom-ready', () => window.webContents.setZoomLevel(textSize()))
  window.webContents.on('before-input-event', (event, input) => {
    const change = changeBy(input)
    if (!change) return
    event.preventDefault()
    changeTextSize(change)
  })
}

/** Which change a key means, if any. Together with Alt, Control writes characters on some keyboards. */
function changeBy({ type, key, control, meta, alt }: Input): Change | undefined {
  const isCommand = process.platform === 'darwin' ? meta : control && !alt
  return type === 'keyDown' && isCommand ? KEYS[key] : undefined
}

const textSize = () => Number(getAppPref(PREF) ?? 0)

/** How many times as large as usual the user wants everything. */
export const textZoom = (): number => 1.2 ** textSize()

function changeTextSize(change: Change): void {
  // The largest size lies between two steps, so going back begins at the step above it.
  const step = Math.ceil(textSize() / STEP) * STEP
  const next = { larger: step + STEP, smaller: step - STEP, usual: 0 }[change]
  const size = Math.min(MOST, Math.max(LEAST, next))
  setAppPref(PREF, String(size))
  for (const { webContents } of followers) webContents.setZoomLevel(size)
}

/**
 * Sets the application's menu on macOS, which looks there for the keys of copying and pasting. Other systems get none.
 */
export function setMenu(): void {
  if (process.platform !== 'darwin') return
  const size = (label: string, accelerator: string, change: Change): MenuItemConstructorOptions => ({
    label,
    accelerator: `Command+${accelerator}`,
    click: () => changeTextSize(change),
  })
  const view: MenuItemConstructorOptions[] = [
    size('Actual Size', '0', 'usual'),
    size('Zoom In', 'Plus', 'larger'),
    size('Zoom Out', '-', 'smaller'),
    { type: 'separator' },
    { role: 'togglefullscreen' },
  ]
  Menu.setApplicationMenu(
    Menu.buildFromTemplate([
      { role: 'appMenu' },
      { role: 'fileMenu' },
      { role: 'editMenu' },
      { label: 'View', submenu: view },
      { role: 'windowMenu' },
    ]),
  )
}
