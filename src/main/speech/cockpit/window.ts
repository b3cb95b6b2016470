import type { BrowserWindow } from 'electron'
import { onReport } from '../../frame/messages/index.ts'
import {
  hideOrbForCockpit,
  isOrbHiddenOrParked,
  registerAuxWindow,
  restoreOrbAfterCockpit,
} from '../../frame/orb/index.ts'
import { getCockpitPlace, getOverlayPrefs, setCockpitPlace } from '../../frame/settings/index.ts'
import { logToDisk } from '../../frame/storage/index.ts'
import {
  attachRendererLogForwarder,
  attachWindowControlEvents,
  attachWindowDiagnostics,
  bringToFront,
  keepTextSize,
  markPendingClose,
  OWN_TITLE_BAR,
  openPageWindow,
} from '../../frame/window/index.ts'
import { LEAST, placeFor } from './place.ts'

/** After so long without a move, the window's place is stored. */
const REST_MS = 400

let cockpit: BrowserWindow | null = null

export function registerCockpitHandlers(): void {
  onReport('cockpit:toggle', toggle)
  onReport('cockpit:open', bringUp)
}

/** Closes the cockpit or opens it. A minimised window seems closed, so it comes back. */
function toggle(): void {
  if (!cockpit || cockpit.isMinimized()) {
    bringUp()
  } else {
    markPendingClose(cockpit, 'programmatic')
    cockpit.close()
  }
}

function bringUp(): void {
  if (!cockpit) {
    open()
    return
  }
  bringToFront(cockpit)
}

function open(): void {
  const window = openPageWindow({
    page: 'cockpit/index.html',
    bridge: 'index.cjs',
    options: {
      ...OWN_TITLE_BAR,
      ...placeFor(getCockpitPlace()),
      minWidth: LEAST.width,
      minHeight: LEAST.height,
      show: false,
      autoHideMenuBar: true,
      title: 'Kaelo — Voice Cockpit',
      backgroundColor: '#080A0F',
    },
  })
  cockpit = window
  attachRendererLogForwarder(window, 'cockpit')
  attachWindowDiagnostics(window, 'CockpitWindow')
  attachWindowControlEvents(window)
  keepTextSize(window)
  registerAuxWindow(window)
  keepPlace(window)
  window.once('ready-to-show', () => window.show())
  // When the page has crashed, the window has no buttons left. It is closed, and the next double click opens a new one.
  window.webContents.on('render-process-gone', () => window.destroy())

  const takesOrbsPlace = getOverlayPrefs().cockpitHidesOrb && !isOrbHiddenOrParked()
  if (takesOrbsPlace) hideOrbForCockpit()
  window.on('closed', () => {
    cockpit = null
    if (takesOrbsPlace) restoreOrbAfterCockpit()
  })
  logToDisk('[CockpitWindow] Created')
}

function keepPlace(window: BrowserWindow): void {
  let resting: ReturnType<typeof setTimeout> | undefined
  const moved = () => {
    clearTimeout(resting)
    resting = setTimeout(() => setCockpitPlace(window.getNormalBounds()), REST_MS)
  }
  window.on('move', moved)
  window.on('resize', moved)
  window.on('closed', () => clearTimeout(resting))
}
