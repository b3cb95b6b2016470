/**
 * The key and what is held with it, in lower case. A plus sign is the key where two end the combination, as in "ctrl++";
 * after a single one there is no key.
 */
export function split(combo: string): { readonly key?: string; readonly modifiers: readonly string[] } {
  const tokens = combo.split('+').map(token => token.trim().toLowerCase())
  const last = tokens.pop()
  const isPlus = last === '' && tokens.at(-1) === ''
  return { key: isPlus ? '+' : last || undefined, modifiers: tokens.filter(Boolean) }
}

/** What a table has under a name, also under one that is written as models do: "Page_Down", "page-down". */
export const named = <Value>(table: ReadonlyMap<string, Value>, name: string): Value | undefined =>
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

/** One way to write a combination, whatever the order and spelling it was given in: for comparing two. */
export function canonicalCombo(combo: string): string {
  const { key = '', modifiers } = split(combo)
  const plain = key.replace(/(?<=.)[ _-](?=.)/g, '')
  const held = new Set(modifiers.map(each => SAME_MODIFIERS[each] ?? each))
  return [...[...held].toSorted(), SAME_KEYS[plain] ?? SAME_MODIFIERS[plain] ?? plain].join('+')
}
