import type { CuAction } from '../../../contract/index.ts'

const PLAIN: Readonly<Record<string, string>> = {
  left_click: 'click',
  left_click_drag: 'drag',
  mouse_move: 'move the pointer',
}

/** An action with its texts and keys, as the user reads it before they approve it. */
export function actionInWords({
  type,
  text = '',
  key,
  expect,
  role,
  scrollDirection,
  durationSec = 1,
}: CuAction): string {
  const control = [expect ? `"${expect}"` : 'what has no name', role && `(${role})`].filter(Boolean).join(' ')
  switch (type) {
    case 'type':
      // A long text comes last: the window beside it shows only its beginning until the user scrolls.
      return `type${pressedBy(text)} "${text}"`
    case 'key':
      return key ? `press ${key}` : type
    case 'click_ref':
      return `click ${control}`
    case 'type_ref':
      return role === 'select'
        ? `choose "${text}" in ${control}`
        : `type into ${control}\nIn place of: all that stands there\nText: "${text}"`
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

/** Signs that are typed as Return. */
export const RETURNS = /\r\n|[\n-\r\u0085\u2028\u2029]/g

/** Line ends and tabs are typed as keys. In many fields, the first sends what stands there. */
const KEYS_IN_TEXT = [
  ['Return', RETURNS],
  ['Tab', /\t/g],
] as const

function pressedBy(text: string): string {
  const pressed = KEYS_IN_TEXT.flatMap(([key, signs]) => {
    const times = text.match(signs)?.length ?? 0
    return times > 0 ? [`${key} ${times === 1 ? 'once' : `${times} times`}`] : []
  })
  return pressed.length > 0 ? `, pressing ${pressed.join(' and ')}:` : ''
}
