/**
 * Splits a combination into the key and those held with it, in small letters. In "ctrl++", the second plus is the key;
 * "ctrl+" has none.
 */
export function splitCombination(combo: string): {
  readonly key?: string
  readonly modifiers: readonly string[]
} {
  const tokens = combo.split('+').map(token => token.trim().toLowerCase())
  const last = tokens.pop()
  const isPlus = last === '' && tokens.at(-1) === ''
  return { key: isPlus ? '+' : last || undefined, modifiers: tokens.filter(Boolean) }
}

/** Finds a name in a table, also if it is written as models do it: "Page_Down" or "page-down". */
export const valueNamed = <Value>(table: ReadonlyMap<string, Value>, name: string): Value | undefined =>
  table.get(name) ?? table.get(name.replace(/(?<=.)[ _-](?=.)/g, ''))

const SAME_MODIFIERS: Readonly<Record<string, string>> = {
  command: 'cmd',
  meta: 'cmd',
  super: 'cmd',
  win: 'cmd',
  windows: 'cmd',
  control: 'ctrl',
  opt: 'alt',
  option: 'alt',
}

const SAME_KEYS: Readonly<Record<string, string>> = {
  return: 'enter',
  esc: 'escape',
  del: 'delete',
  forwarddelete: 'delete',
  spacebar: 'space',
  plus: '+',
  arrowup: 'up',
  arrowdown: 'down',
  arrowleft: 'left',
  arrowright: 'right',
}

/** A combination in its one normal form, so that two can be compared however they are written. */
export function canonicalCombo(combo: string): string {
  const { key = '', modifiers } = splitCombination(combo)
  const plain = key.replace(/(?<=.)[ _-](?=.)/g, '')
  const held = new Set(modifiers.map(each => SAME_MODIFIERS[each] ?? each))
  return [...[...held].toSorted(), SAME_KEYS[plain] ?? SAME_MODIFIERS[plain] ?? plain].join('+')
}
