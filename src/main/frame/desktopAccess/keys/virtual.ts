import type { LibraryKeyStroke } from './library.ts'

const HELD: Readonly<Record<string, number>> = { shift: 0x10, control: 0x11, alt: 0x12, command: 0x5b }

/**
 * Windows' own numbers for a letter or digit and the keys held with it, which are the same on every keyboard. Null for other
 * keys. The library looks for a letter on the keyboard of this process, where it may lie elsewhere or be missing.
 */
export function virtualKeys({
  key,
  modifiers,
}: Extract<LibraryKeyStroke, { ok: true }>): readonly number[] | null {
  if (!/^[a-z\d]$/.test(key)) return null
  return [...modifiers.map(each => HELD[each] ?? 0), key.toUpperCase().charCodeAt(0)]
}
