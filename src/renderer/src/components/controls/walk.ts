import type { KeyboardEvent } from 'react'

/**
 * Arrow keys, Home and End move the focus along the tabs or radio buttons of a group. Up and down are for groups of
 * several rows: `columns` is how many stand in one.
 */
export function walkByArrows(
  event: KeyboardEvent<HTMLElement>,
  role: 'tab' | 'radio',
  columns?: number,
): HTMLElement | undefined {
  const all = [...event.currentTarget.querySelectorAll<HTMLElement>(`[role=${role}]`)]
  const at = all.indexOf(document.activeElement as HTMLElement)
  const rows = columns && { ArrowUp: at - columns, ArrowDown: at + columns }
  const to = { ArrowLeft: at - 1, ArrowRight: at + 1, Home: 0, End: -1, ...rows }[event.key]
  if (to === undefined || at < 0) return
  event.preventDefault()
  const next = all.at(to % all.length)
  next?.focus()
  return next
}
