import './overlay.css'
import type { ChiefState, OverlayPrefs } from '../../contract/index.ts'
import { CONSOLE_H, CONSOLE_W, ORB_CANVAS_SIZE } from '../../contract/overlay.ts'
import { OrbEngine } from '../shared/orb/engine.ts'
import { chiefStateToOrbMode, enginePropsFrom, focusK } from '../shared/orb/modes.ts'
import { followPresses } from './gestures.ts'
import { createReplyPlayer } from './replyPlayer.ts'

/** Where no graphics card helps, drawing takes a tenth of a processor's core. At rest there is nothing new to see. */
const REST_MS = 60_000

const bridge = window.overlayBridge
const stage = document.querySelector('.stage') as HTMLElement
const canvas = document.querySelector('canvas') as HTMLCanvasElement
Object.assign(stage.style, { width: `${CONSOLE_W}px`, height: `${CONSOLE_H}px` })
Object.assign(canvas.style, { width: `${ORB_CANVAS_SIZE}px`, height: `${ORB_CANVAS_SIZE}px` })

const engine = new OrbEngine(canvas)
/** Nothing is drawn before they are known. */
let prefs: OverlayPrefs | undefined
let focused = true
let state: ChiefState = 'idle'
let resting: ReturnType<typeof setTimeout> | undefined

/** Something may look different from now on. */
function draw(): void {
  clearTimeout(resting)
  if (!prefs || document.hidden) {
    engine.stop()
    return
  }
  engine.setProps(enginePropsFrom(prefs, focused))
  engine.setRateScale(focusK(prefs, focused))
  engine.start()
  if (state === 'idle') resting = setTimeout(() => engine.stop(), REST_MS)
}

function scale(): void {
  stage.style.transform = `scale(${Math.min(innerWidth / CONSOLE_W, innerHeight / CONSOLE_H)})`
  engine.resize()
  draw()
}

scale()
window.addEventListener('resize', scale)
document.addEventListener('visibilitychange', draw)
followPresses(canvas, bridge, () => state !== 'thinking' && state !== 'speaking')

// The main process tells the state as soon as the page has loaded.
bridge.onStateChange(change => {
  state = change.state
  engine.setMode(chiefStateToOrbMode(state))
  const rings = state === 'meeting' ? 2 : 1
  engine.setProps({ closedRings: change.isHearing ? rings : 0 })
  draw()
})
bridge.onPrefsChange(changed => {
  prefs = changed
  draw()
})
bridge.onFocusChange(change => {
  focused = change.focused
  draw()
})
bridge.onTtsAudio(createReplyPlayer(bridge.ttsPlaybackEnded, bridge.ttsLevels))
bridge.getPrefs().then(
  stored => {
    prefs = stored
    draw()
  },
  error => console.error('[Overlay] Init failed:', error),
)
