import type { KeyboardEvent } from 'react'

/** Letters that come within this time belong to one name. */
const TYPING_MS = 1000

let typed: { list: EventTarget | null; start: string; at: number } = { list: null, start: '', at: 0 }

/**
 * Where a letter leads from here: to the next option that begins with what was typed, as in the system's own lists, or
 * to none (-1). Other keys lead nowhere, nor does a blank with which no name goes on: it chooses.
 */
export function seekByLetter(
  event: KeyboardEvent,
  labels: readonly string[],
  here: number,
): number | undefined {
  const { key, timeStamp: at, currentTarget: list, ctrlKey, altKey, metaKey } = event
  if ([...key].length > 1 || ctrlKey || altKey || metaKey) return undefined
  const goesOn = list === typed.list && at - typed.at < TYPING_MS
  const start = goesOn ? typed.start + key : key
  const whole = goesOn ? nextNamed(labels, here, start) : -1
  if (key === ' ' && whole < 0) return undefined
  typed = { list, start, at }
  return whole < 0 ? nextNamed(labels, here + 1, key) : whole
}

function nextNamed(labels: readonly string[], from: number, start: string): number {
  const fits = (label: string) => label.trim().toLowerCase().startsWith(start.toLowerCase())
  const next = labels.findIndex((label, index) => index >= from && fits(label))
  return next < 0 ? labels.findIndex(fits) : next
}
