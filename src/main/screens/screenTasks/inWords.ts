import type { CuAction } from '../../../contract/index.ts'

const PLAIN: Readonly<Record<string, string>> = {
  left_click: 'click',
  left_click_drag: 'drag',
  mouse_move: 'move the pointer',
}

/** An action with its texts and keys, as the user reads it before they approve it. */
export function inWords({
  type,
  text,
  key,
  expect,
  ref,
  scrollDirection,
  durationSec = 1,
}: CuAction): string {
  switch (type) {
    case 'type':
      return `type "${text ?? ''}"`
    case 'key':
      return key ? `press ${key}` : type
    case 'click_ref':
      return `click ${named(expect, ref)}`
    case 'type_ref':
      return `type "${text ?? ''}" into ${named(expect, ref)}`
    case 'scroll':
      return `scroll ${scrollDirection ?? 'down'}`
    case 'wait':
      return `wait ${durationSec}s`
    default:
      return [
        PLAIN[type] ?? type.replace('_', ' '),
        expect && `"${expect}"`,
        (key ?? text) && `with ${key ?? text}`,
      ]
        .filter(Boolean)
        .join(' ')
  }
}

const named = (name: string | undefined, ref: number | undefined) => (name ? `"${name}"` : `#${ref}`)
