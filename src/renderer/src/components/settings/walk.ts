import type { KeyboardEvent } from 'react'

/**
 * Arrow keys, Home and End move the focus along the buttons of a group. Up and down are for groups of several rows:
 * `columns` is how many buttons one has.
 */
export function walk(event: KeyboardEvent<HTMLElement>, columns?: number): HTMLElement | undefined {
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>('button')]
  const at = all.indexOf(document.activeElement as HTMLElement)
  const rows = columns && { ArrowUp: at - columns, ArrowDown: at + columns }
  const to = { ArrowLeft: at - 1, ArrowRight: at + 1, Home: 0, End: -1, ...rows }[event.key]
  if (to === undefined) return
  event.preventDefault()
  const next = all.at(to % all.length)
  next?.focus()
  return next
}
