import { splitCombination, valueNamed } from './combination.ts'

export type MacKeyStroke =
  | { readonly ok: true; readonly keycode: number; readonly flags: number }
  | { readonly ok: false; readonly reason: string }

const COMMAND = 0x100000
const SHIFT = 0x20000
const OPTION = 0x80000
const CONTROL = 0x40000
const FN = 0x800000

const MOD_FLAGS = new Map([
  ['cmd', COMMAND],
  ['command', COMMAND],
  ['meta', COMMAND],
  ['shift', SHIFT],
  ['alt', OPTION],
  ['opt', OPTION],
  ['option', OPTION],
  ['ctrl', CONTROL],
  ['control', CONTROL],
  ['fn', FN],
])

/** macOS's numbers for keys. */
const NAMED_KEYS = new Map([
  ['return', 36],
  ['enter', 36],
  ['esc', 53],
  ['escape', 53],
  ['tab', 48],
  ['space', 49],
  ['spacebar', 49],
  ['delete', 51],
  ['backspace', 51],
  ['forwarddelete', 117],
  ['del', 117],
  ['left', 123],
  ['right', 124],
  ['down', 125],
  ['up', 126],
  ['arrowleft', 123],
  ['arrowright', 124],
  ['arrowdown', 125],
  ['arrowup', 126],
  ['home', 115],
  ['end', 119],
  ['pageup', 116],
  ['pagedown', 121],
  // The plus on the number pad, which needs no Shift on any keyboard.
  ['plus', 69],
  ['+', 69],
  ...[122, 120, 99, 118, 96, 97, 98, 100, 101, 109, 103, 111].map(
    (code, index) => [`f${index + 1}`, code] as const,
  ),
])

/**
 * The signs of the American keyboard, by the numbers of their keys from 0 on. Other keyboards have other letters there,
 * so `tvk-dispatch` takes such a number for the sign that it has here, and looks where the user's keyboard has that.
 */
const BY_CODE = "asdfhgzxcv\0bqweryt123465=97-80]ou[ip\0lj'k;\\,/nm.\0\0`"
const CHAR_KEYS = new Map(
  [...BY_CODE].flatMap((sign, code) => (sign === '\0' ? [] : [[sign, code] as const])),
)

export const supportedList = (): string =>
  [...NAMED_KEYS.keys(), 'a–z', '0–9', 'punctuation', '(+cmd/shift/alt/ctrl)'].join(', ')

export function resolveKey(combo: string): MacKeyStroke {
  const { key, modifiers } = splitCombination(combo)
  if (!key) return { ok: false, reason: 'empty key token' }
  const unknown = modifiers.find(each => !MOD_FLAGS.has(each))
  if (unknown) return { ok: false, reason: `unknown modifier '${unknown}'` }
  const keycode = valueNamed(NAMED_KEYS, key) ?? CHAR_KEYS.get(key)
  if (keycode === undefined) {
    return { ok: false, reason: `unsupported key token '${key}'; supported: ${supportedList()}` }
  }
  const flags = modifiers.reduce((all, each) => all | (MOD_FLAGS.get(each) ?? 0), 0)
  return { ok: true, keycode, flags }
}
