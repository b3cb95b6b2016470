import { ExplainedError } from '../../errors/index.ts'
import { splitCombination, valueNamed } from './combination.ts'

export type LibraryKeyStroke =
  | { readonly ok: true; readonly key: string; readonly modifiers: readonly string[] }
  | { readonly ok: false; readonly reason: string }

const numbered = (name: string, from: number, to: number) =>
  Array.from({ length: to - from + 1 }, (_, index) => `${name}${from + index}`)

/** The names that `robotjs` has for keys. */
const LIBRARY_KEY_NAMES = [
  ...['backspace', 'delete', 'enter', 'tab', 'escape', 'up', 'down', 'right', 'left'],
  ...['home', 'end', 'pageup', 'pagedown', ...numbered('f', 1, 24)],
  ...['capslock', 'command', 'alt', 'right_alt', 'control', 'left_control', 'right_control', 'shift'],
  ...['right_shift', 'space', 'printscreen', 'insert', 'menu'],
  ...['mute', 'vol_down', 'vol_up', 'play', 'stop', 'pause', 'prev', 'next', 'rewind', 'forward'].map(
    name => `audio_${name}`,
  ),
  ...['audio_repeat', 'audio_random', 'numpad_lock', ...numbered('numpad_', 0, 9)],
  ...['+', '-', '*', '/', '.'].map(sign => `numpad_${sign}`),
  ...['mon_up', 'mon_down', 'kbd_toggle', 'kbd_up', 'kbd_down'].map(name => `lights_${name}`),
]

const ALIASES: Readonly<Record<string, string>> = {
  return: 'enter',
  esc: 'escape',
  spacebar: 'space',
  del: 'delete',
  plus: '+',
  arrowup: 'up',
  arrowdown: 'down',
  arrowleft: 'left',
  arrowright: 'right',
  cmd: 'command',
  meta: 'command',
  option: 'alt',
  ctrl: 'control',
}

const KEYS = new Map([...LIBRARY_KEY_NAMES.map(name => [name, name] as const), ...Object.entries(ALIASES)])

const LIBRARY_MOD_ALIASES = new Map([
  ...['cmd', 'command', 'meta', 'win', 'windows'].map(name => [name, 'command'] as const),
  ['shift', 'shift'],
  ...['alt', 'opt', 'option'].map(name => [name, 'alt'] as const),
  ...['ctrl', 'control'].map(name => [name, 'control'] as const),
])

/** The library's name for a key. A single character is its own name. */
export function normalizeKeyCode(key: string): string {
  const name = key.length === 1 ? key : valueNamed(KEYS, key.toLowerCase())
  if (name) return name
  throw new ExplainedError(
    `Unknown or unmappable key code: '${key}'. Name it as 'enter', 'escape', 'tab', 'space', 'up' or 'command', or give a single character.`,
  )
}

export function resolveLibraryKey(combo: string): LibraryKeyStroke {
  const { key, modifiers } = splitCombination(combo)
  if (!key) return { ok: false, reason: 'empty key token' }
  const unknown = modifiers.find(each => !LIBRARY_MOD_ALIASES.has(each))
  if (unknown) return { ok: false, reason: `unknown modifier '${unknown}'` }
  try {
    const held = new Set(modifiers.map(each => LIBRARY_MOD_ALIASES.get(each) ?? each))
    return { ok: true, key: normalizeKeyCode(key), modifiers: [...held] }
  } catch (error) {
    return { ok: false, reason: (error as Error).message }
  }
}
