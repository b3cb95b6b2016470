/*
 * Turns the fields of a conversation into short texts for display, with dates in the user's own
 * locale and time zone.
 */
import type { ChiefSessionSummary } from '../../../../contract/index.ts'

export const displayTitle = ({ title, defaultTitle }: ChiefSessionSummary): string => title ?? defaultTitle

/**
 * Adds a plain “s” for any count but 1, so 0 gives “messages”.
 */
export const plural = (word: string, count: number): string => (count === 1 ? word : `${word}s`)

const day = new Intl.DateTimeFormat(undefined, { month: 'short', day: 'numeric' })
const time = new Intl.DateTimeFormat(undefined, { hour: 'numeric', minute: '2-digit' })

/**
 * A string that Date can't parse makes format throw a RangeError.
 */
export function lastActive(iso: string): string {
  const date = new Date(iso)
  return `${day.format(date)} · ${time.format(date)}`
}
