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
  /** Where the window was when the press began, once that is known. */
  window?: ScreenPoint
  kind: 'undecided' | 'drag' | 'talk'
  readonly hold: ReturnType<typeof setTimeout>
}

/**
 * Finds out what a press on the orb means. If it is held, the user talks; if the pointer moves, so does the orb. One
 * click opens or closes a conversation, and two the cockpit.
 */
export function followPresses(orb: HTMLElement, bridge: Bridge, mayMove: () => boolean): void {
  let press: Press | undefined
  const countClick = countClicks(bridge.conversationDoorToggle, bridge.cockpitToggle)

  function isOnCore({ clientX, clientY }: PointerEvent): boolean {
    const { left, top, width, height } = orb.getBoundingClientRect()
    const distance = Math.hypot(clientX - left - width / 2, clientY - top - height / 2)
    return distance <= width * ORB_CORE_HIT_FRACTION
  }

  /** Where the window has to go for this place of the pointer. */
  function placeFor({ from, window }: Press, { screenX, screenY }: PointerEvent): ScreenPoint | undefined {
    return window && { x: window.x + screenX - from.x, y: window.y + screenY - from.y }
  }

  orb.addEventListener('pointerdown', event => {
    if (event.button !== 0 || press || !isOnCore(event)) return
    event.preventDefault()
    // Keeps getting the pointer's events, even if it leaves the window while it is held.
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
