import { ExplainedError } from '../../../frame/errors/index.ts'

/** The days that can be asked for by a word, and how far they are from today. */
const OFFSETS = { yesterday: -1, today: 0, tomorrow: 1 } as const

type NamedDay = keyof typeof OFFSETS

export const isNamedDay = (word: string): word is NamedDay => Object.hasOwn(OFFSETS, word)

export type CalendarRange =
  { readonly day: NamedDay } | { readonly from: string | undefined; readonly to: string | undefined }

/** From its start up to its end, the end itself excluded. */
export interface CalendarWindow {
  readonly start: Date
  readonly end: Date
}

const MAX_SPAN_DAYS = 400
const DAY_MS = 86_400_000

/** Days are the user's own, and have 23 or 25 hours where the clock is changed. */
export function localMidnight(time: Date, dayOffset = 0): Date {
  return new Date(time.getFullYear(), time.getMonth(), time.getDate() + dayOffset)
}

/**
 * A date stands for its midnight here, and a time without an offset is the user's own. What doesn't begin with a year could be
 * read as another day.
 */
export function parseLocalDate(text: string): Date | undefined {
  const [, year, month, day] = /^(\d{4})-(\d\d)-(\d\d)$/.exec(text.trim()) ?? []
  const time = year ? new Date(Number(year), Number(month) - 1, Number(day)) : new Date(text)
  return Number.isNaN(time.getTime()) || !/^\s*\d{4}\b/.test(text) ? undefined : time
}

function read(text: string): Date {
  const time = parseLocalDate(text)
  if (!time) throw new ExplainedError(`Could not read "${text}" as a date.`)
  return time
}

/** Fails with a sentence where the range has no sense. */
export function resolveCalendarWindow(range: CalendarRange, now = new Date()): CalendarWindow {
  if ('day' in range) {
    const offset = OFFSETS[range.day]
    return { start: localMidnight(now, offset), end: localMidnight(now, offset + 1) }
  }
  const { from, to } = range
  const start = from ? read(from) : localMidnight(now)
  const end = localMidnight(to ? read(to) : start, 1)
  const days = (end.getTime() - start.getTime()) / DAY_MS
  if (days <= 0) throw new ExplainedError('The end of the range is before its start.')
  // A day can have 25 hours, so the number isn't always whole.
  if (Math.round(days) > MAX_SPAN_DAYS) {
    throw new ExplainedError(`That range covers ${Math.round(days)} days; ask for ${MAX_SPAN_DAYS} or fewer.`)
  }
  return { start, end }
}
