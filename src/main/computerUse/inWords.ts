import type { CuAction } from '../../contract/index.ts'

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
      return key ?? type
    case 'click_ref':
      return `click_ref ${named(expect, ref)}`
    case 'type_ref':
      return `type_ref ${named(expect, ref)}: "${text ?? ''}"`
    case 'scroll':
      return `scroll ${scrollDirection ?? 'down'}`
    case 'wait':
      return `wait ${durationSec}s`
    default:
      return [type, key ?? text].filter(Boolean).join(' with ')
  }
}

const named = (name: string | undefined, ref: number | undefined) => (name ? `"${name}"` : `#${ref}`)
