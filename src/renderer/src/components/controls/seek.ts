import type { KeyboardEvent } from 'react'

/** Letters that come within this time belong to one name. */
const TYPING_MS = 1000

let typed: { list: EventTarget | null; start: string; at: number } = { list: null, start: '', at: 0 }

/**
 * Where a letter leads from here: to the next option that begins with what was typed, as in the system's own lists, or
 * to none (-1). Other keys lead nowhere.
 */
export function seekByLetter(
  event: KeyboardEvent,
  labels: readonly string[],
  here: number,
): number | undefined {
  const { key, timeStamp: at, currentTarget: list, ctrlKey, altKey, metaKey } = event
  if ([...key].length > 1 || key === ' ' || ctrlKey || altKey || metaKey) return undefined
  const goesOn = list === typed.list && at - typed.at < TYPING_MS
  typed = { list, start: goesOn ? typed.start + key : key, at }
  const whole = goesOn ? nextNamed(labels, here, typed.start) : -1
  return whole < 0 ? nextNamed(labels, here + 1, key) : whole
}

function nextNamed(labels: readonly string[], from: number, start: string): number {
  const fits = (label: string) => label.trim().toLowerCase().startsWith(start.toLowerCase())
  const next = labels.findIndex((label, index) => index >= from && fits(label))
  return next < 0 ? labels.findIndex(fits) : next
}
