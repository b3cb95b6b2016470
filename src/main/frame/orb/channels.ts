import type { ChiefState } from '../../../contract/index.ts'
import { handle, onReport } from '../messages/index.ts'
import { getOverlayPrefs, setOverlayPrefs } from '../settings/index.ts'
import { isOrbHiddenOrParked } from './aside.ts'
import { previewState, shownState } from './presence.ts'
import {
  chosenClicks,
  keepOnScreen,
  letPageChooseClicks,
  moveOrb,
  orbWindow,
  placeOrb,
  resetOverlayPosition,
  sendOverlayEvent,
} from './window.ts'

export function registerOverlayIpcHandlers(): void {
  handle('overlay:getPrefs', getOverlayPrefs)
  handle('overlay:setPrefs', patch => {
    setOverlayPrefs(patch as Parameters<typeof setOverlayPrefs>[0])
    const prefs = getOverlayPrefs()
    sendOverlayEvent('overlay:prefsChange', prefs)
    return prefs
  })
  handle('overlay:getState', shownState)
  handle('overlay:requestResize', size => previewState(stateOfSize(size)))
  handle('overlay:resetPosition', resetOverlayPosition)
  handle('overlay:getWindowState', () => {
    const window = orbWindow()
    if (!window || !(window.isVisible() || isOrbHiddenOrParked())) return null
    return { bounds: window.getBounds(), opacity: window.getOpacity(), focusable: window.isFocusable() }
  })
  handle('overlay:getPosition', () => {
    const { x, y } = orbWindow()?.getBounds() ?? { x: 0, y: 0 }
    return [x, y]
  })
  handle('overlay:getIgnoreMouseState', chosenClicks)
  onReport('overlay:setIgnoreMouse', letPageChooseClicks)
  onReport('overlay:setWindowPosition', (x, y) => moveOrb({ x, y }))
  onReport('overlay:dragEnd', (x, y) => placeOrb({ x, y }))
  onReport('overlay:ensureOnScreen', keepOnScreen)
  onReport('overlay:ttsLevels', levels => sendOverlayEvent('chief:ttsLevels', levels))
}

function stateOfSize(size: string): ChiefState {
  if (size === 'full') return 'thinking'
  return size === 'ambient' ? 'listening' : 'idle'
}
