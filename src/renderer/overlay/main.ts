/*
 * Sets up the overlay page: it sizes the stage and the canvas, scales them to the window, and
 * connects the orb, the presses and the reply player to the bridge. The last state received is
 * kept here as well, because it decides whether the orb may be dragged.
 */
import './overlay.css'
import type { ChiefState } from '../../contract/index.ts'
import { CONSOLE_H, CONSOLE_W, ORB_CANVAS_SIZE } from '../../contract/overlay.ts'
import { createLiveOrb } from '../shared/orb/liveOrb.ts'
import { followPresses } from './gestures.ts'
import { createReplyPlayer } from './replyPlayer.ts'

const bridge = window.overlayBridge
const stage = document.querySelector('.stage') as HTMLElement
const canvas = document.querySelector('canvas') as HTMLCanvasElement
Object.assign(stage.style, { width: `${CONSOLE_W}px`, height: `${CONSOLE_H}px` })
Object.assign(canvas.style, { width: `${ORB_CANVAS_SIZE}px`, height: `${ORB_CANVAS_SIZE}px` })

const orb = createLiveOrb(canvas)
let state: ChiefState = 'idle'

function scale(): void {
  // The smaller ratio wins, so all of the stage fits and keeps its proportions: a window with half
  // the width but the full height gives 0.5.
  stage.style.transform = `scale(${Math.min(innerWidth / CONSOLE_W, innerHeight / CONSOLE_H)})`
  orb.resize()
}

scale()
window.addEventListener('resize', scale)
// Asked anew while a press moves, so it follows the present state. While the orb thinks or speaks,
// a press that moves can't become a drag.
followPresses(canvas, bridge, () => state !== 'thinking' && state !== 'speaking')

// The main process sends the state as soon as the page has loaded, so nothing has to be asked.
bridge.onStateChange(change => {
  state = change.state
  orb.showState(change)
})
bridge.onPrefsChange(orb.setPrefs)
bridge.onFocusChange(change => orb.setFocused(change.focused))
bridge.onTtsAudio(createReplyPlayer(bridge.ttsPlaybackEnded, bridge.ttsLevels))
bridge.getPrefs().then(orb.setPrefs, error => console.error('[Overlay] Init failed:', error))
