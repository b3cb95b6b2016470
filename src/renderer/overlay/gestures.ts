import type { ScreenPoint } from '../../contract/index.ts'
import { ORB_CORE_HIT_FRACTION } from '../../contract/overlay.ts'
import { countClicks } from '../shared/orb/clicks.ts'
import { QUICK_CLICK_MS } from '../shared/orb/modes.ts'

const DRAG_THRESHOLD_PX = 4

type Bridge = Pick<
  Window['overlayBridge'],
  | 'setIgnoreMouse'
  | 'getPosition'
  | 'setWindowPosition'
  | 'dragEnd'
  | 'orbPtt'
  | 'conversationDoorToggle'
  | 'cockpitToggle'
>

interface Press {
  readonly from: ScreenPoint
  /** Where the window was, as soon as that is known. */
  window?: ScreenPoint
  kind: 'undecided' | 'drag' | 'talk'
  readonly hold: ReturnType<typeof setTimeout>
}

/**
 * Makes of presses on the orb what they mean: held, one talks; moved, the orb goes along; clicked once or twice, a
 * conversation or the cockpit opens or closes.
 */
export function followPresses(orb: HTMLElement, bridge: Bridge, mayMove: () => boolean): void {
  let press: Press | undefined
  const countClick = countClicks(bridge.conversationDoorToggle, bridge.cockpitToggle)

  function isOnCore({ clientX, clientY }: PointerEvent): boolean {
    const { left, top, width, height } = orb.getBoundingClientRect()
    const distance = Math.hypot(clientX - left - width / 2, clientY - top - height / 2)
    return distance <= width * ORB_CORE_HIT_FRACTION
  }

  /** Where the window belongs while the pointer is here. */
  function placeFor({ from, window }: Press, { screenX, screenY }: PointerEvent): ScreenPoint | undefined {
    return window && { x: window.x + screenX - from.x, y: window.y + screenY - from.y }
  }

  orb.addEventListener('pointerdown', event => {
    if (event.button !== 0 || press || !isOnCore(event)) return
    event.preventDefault()
    // The pointer can leave the window while it is held.
    orb.setPointerCapture(event.pointerId)
    const begun: Press = {
      from: { x: event.screenX, y: event.screenY },
      kind: 'undecided',
      hold: setTimeout(() => {
        begun.kind = 'talk'
        bridge.orbPtt(true)
      }, QUICK_CLICK_MS),
    }
    press = begun
    void bridge.getPosition().then(([x, y]) => {
      begun.window = { x, y }
    })
  })

  window.addEventListener('pointermove', event => {
    if (!press) {
      bridge.setIgnoreMouse(!isOnCore(event))
      return
    }
    const { from, kind, hold } = press
    const hasMoved = Math.hypot(event.screenX - from.x, event.screenY - from.y) >= DRAG_THRESHOLD_PX
    if (kind === 'undecided' && hasMoved && mayMove()) {
      clearTimeout(hold)
      press.kind = 'drag'
    }
    const place = press.kind === 'drag' && placeFor(press, event)
    if (place) bridge.setWindowPosition(place.x, place.y)
  })

  function release(event: PointerEvent): void {
    if (!press) return
    const ended = press
    press = undefined
    clearTimeout(ended.hold)
    const place = placeFor(ended, event)
    if (ended.kind === 'talk') bridge.orbPtt(false)
    else if (ended.kind === 'drag' && place) bridge.dragEnd(place.x, place.y)
    else if (ended.kind === 'undecided' && event.type === 'pointerup' && isOnCore(event)) countClick()
    if (!isOnCore(event)) bridge.setIgnoreMouse(true)
  }
  window.addEventListener('pointerup', release)
  window.addEventListener('pointercancel', release)
}
