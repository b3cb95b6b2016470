/*
 * Turns the raw input of a model's tool call into an action to carry out, or into a sentence that
 * tells the model why it can't be done. One entry takes actions by coordinate, typing or keys, the
 * other takes actions on a numbered control. Nothing is thrown for bad input and no state is kept,
 * so a caller tells failure from success by whether it got a string.
 */
import type { CuAction } from '../../../../contract/index.ts'

/** An action that can be carried out, or the reason why not, for the model to read. */
type Mapped = CuAction | string

type Input = Readonly<Record<string, unknown>>

const CLICKS = ['left_click', 'right_click', 'middle_click', 'double_click', 'triple_click']
/**
 * A drag isn't in here, since it needs two points and has its own case below.
 */
const POINTING = [...CLICKS, 'mouse_move', 'scroll']

/** An action of the vendor's own tool. */
export function mapAnthropicAction(input: Input): Mapped {
  const type = String(input.action)
  if (POINTING.includes(type)) return pointing(type, input)
  switch (type) {
    case 'screenshot':
      return { type }
    case 'wait':
      return { type, durationSec: Number(input.duration ?? 1) }
    case 'type':
      return { type, text: String(input.text ?? '') }
    case 'key':
      return { type, key: keyHere(String(input.text ?? '')) }
    case 'left_click_drag': {
      const [from, to] = [pointIn(input.start_coordinate), pointIn(input.coordinate)]
      return from && to
        ? { type, ...from, x2: to.x, y2: to.y }
        : `${type} needs both a start_coordinate and a coordinate.`
    }
    default:
      return `The action ${type} can't be done on this computer. Reach the same by clicks, drags, scrolling, typing or keys.`
  }
}

function pointing(type: string, input: Input): Mapped {
  const point = pointIn(input.coordinate)
  if (!point) return `${type} needs a coordinate.`
  // Text beside a pointer action names keys to hold. It is refused, not dropped, because a plain
  // click could do something else than one with a key held.
  if (input.text)
    return `No keys can be held during a ${type} on this computer. Reach the same in another way.`
  if (type !== 'scroll') return { type, ...point }
  const { scroll_direction: direction = 'down', scroll_amount: amount = 3 } = input
  return { type, ...point, scrollDirection: String(direction), scrollAmount: Number(amount) }
}

function pointIn(coordinate: unknown): { x: number; y: number } | undefined {
  // Anything but an array leaves x and y undefined, which the next line turns into undefined.
  const [x, y] = Array.isArray(coordinate) ? coordinate.map(Number) : []
  return Number.isFinite(x) && Number.isFinite(y) ? { x: Number(x), y: Number(y) } : undefined
}

/** What X11, whose names models know, calls otherwise than this system's own tables. */
const X11_KEYS: Readonly<Record<string, string>> = {
  // On macOS, "delete" is the key that deletes backward.
  delete: 'del',
  kp_delete: 'del',
  kp_enter: 'enter',
  prior: 'pageup',
  next: 'pagedown',
  super: 'cmd',
  super_l: 'cmd',
  super_r: 'cmd',
  control_l: 'ctrl',
  control_r: 'ctrl',
  shift_l: 'shift',
  shift_r: 'shift',
  alt_l: 'alt',
  alt_r: 'alt',
  minus: '-',
  equal: '=',
  comma: ',',
  period: '.',
  slash: '/',
  backslash: '\\',
  semicolon: ';',
  apostrophe: "'",
  grave: '`',
  bracketleft: '[',
  bracketright: ']',
}

/**
 * Translates each part of a combination by itself: "Control_L+Prior" becomes "ctrl+pageup". Names
 * that the table lacks pass unchanged, and a lone "+" splits into two empty names and is joined to
 * "+" again.
 */
function keyHere(combo: string): string {
  return combo
    .split('+')
    .map(name => X11_KEYS[name.trim().toLowerCase()] ?? name)
    .join('+')
}

/** An action on a control that the observation listed. */
export function mapElementAction({ action, ref, expect, text }: Input): Mapped {
  // A missing ref becomes NaN and is turned away, while 0 is a valid number.
  const number = Number(ref)
  if (!Number.isInteger(number) || number < 0) return 'ref has to be the number of a listed element.'
  const element = { ref: number, ...(typeof expect === 'string' && { expect }) }
  if (action === 'click') return { type: 'click_ref', ...element }
  if (action !== 'type') return 'action has to be "click" or "type".'
  // Only a missing text is refused; an empty one goes through.
  return text === undefined
    ? 'text is missing: what should be typed?'
    : { type: 'type_ref', ...element, text: String(text) }
}
