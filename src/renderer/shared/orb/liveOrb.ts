import type { ChiefStateChange, OverlayPrefs } from '../../../contract/index.ts'
import { OrbEngine } from './engine.ts'
import { chiefStateToOrbMode, enginePropsFrom, focusK } from './modes.ts'

/**
 * After this time at rest or in a meeting, the orb stands still. Without a graphics card, drawing takes a tenth of a processor's
 * core, and a quarter in a meeting.
 */
const REST_MS = 60_000

/** An orb that shows what the chief is doing, in the look that the user has chosen. Without one nothing is drawn. */
export function createLiveOrb(canvas: HTMLCanvasElement) {
  const engine = new OrbEngine(canvas)
  const lessMotion = matchMedia('(prefers-reduced-motion: reduce)')
  let prefs: OverlayPrefs | undefined
  let isFocused = true
  let change: ChiefStateChange = { state: 'idle' }
  let resting: ReturnType<typeof setTimeout> | undefined

  /** Draws the orb as it should look now. */
  function draw(): void {
    clearTimeout(resting)
    if (!prefs || document.hidden) {
      engine.stop()
      return
    }
    const rings = change.state === 'meeting' ? 2 : 1
    engine.setMode(chiefStateToOrbMode(change.state))
    engine.setProps({ ...enginePropsFrom(prefs, isFocused), closedRings: change.isHearing ? rings : 0 })
    engine.setRateScale(focusK(prefs, isFocused))
    engine.setStill(lessMotion.matches)
    engine.start()
    if (change.state === 'idle' || change.state === 'meeting')
      resting = setTimeout(() => engine.stop(), REST_MS)
  }
  document.addEventListener('visibilitychange', draw)
  lessMotion.addEventListener('change', draw)

  return {
    showState(next: ChiefStateChange): void {
      change = next
      draw()
    },
    setPrefs(next: OverlayPrefs): void {
      prefs = next
      draw()
    },
    setFocused(next: boolean): void {
      isFocused = next
      draw()
    },
    /** The canvas is shown at another size. */
    resize(): void {
      engine.resize()
      draw()
    },
    end(): void {
      document.removeEventListener('visibilitychange', draw)
      lessMotion.removeEventListener('change', draw)
      clearTimeout(resting)
      engine.stop()
    },
  }
}
