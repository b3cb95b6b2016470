import { localMinute } from '../../../frame/text/index.ts'
import { inUtc } from '../../../services/connections/index.ts'
import type { Input } from '../action.ts'

interface Time {
  readonly dateTime?: string
  /** The day, for events that last all day. */
  readonly date?: string | null
  readonly timeZone?: string
}

/** The times of an event, as both calendars give them. */
export interface Timed {
  readonly start?: Time
  readonly end?: Time
}

const HOUR_MS = 3_600_000
const OFFSET = /(Z|[+-]\d\d:\d\d)$/
const DAY = /^\d{4}-\d\d-\d\d$/

/** Times without an offset are UTC where the event says so; Microsoft leaves the sign out. */
export function momentOf({ dateTime = '', date, timeZone }: Time = {}): Date {
  if (date) return new Date(`${date}T00:00`)
  const isWithout = timeZone === 'UTC' && !OFFSET.test(dateTime)
  return new Date(isWithout ? `${dateTime}Z` : dateTime)
}

/**
 * The fields with times in a form that calendars accept. If only the day of an event changes, it keeps its hour. If no
 * end is given, it stays as long as it was; a new event lasts an hour.
 */
export function withTimes(input: Input, own: Timed = {}): Input {
  const start = settled(input.start, own.start)
  const end = settled(input.end, own.end)
  if (!start) return end ? { ...input, end } : input
  // The old day has to be removed, since Google refuses an event with both.
  const isNowTimed = own.start?.date && start.dateTime
  const whole = (time: Time) => (isNowTimed ? { ...time, date: null } : time)
  return { ...input, start: whole(start), end: whole(end ?? after(start, isNowTimed ? {} : own)) }
}

function settled(given: unknown, own?: Time): Time | undefined {
  if (!given) return undefined
  const { dateTime, date, timeZone }: Time = typeof given === 'string' ? { dateTime: given } : given
  const day = date ?? (dateTime && DAY.test(dateTime) ? dateTime : undefined)
  if (day && own?.dateTime) {
    const at = momentOf(own)
    const hour = [at.getHours(), at.getMinutes()].map(part => String(part).padStart(2, '0')).join(':')
    return inUtc(`${day}T${hour}`)
  }
  if (date || !dateTime) return { date }
  // This throws if it isn't a time.
  const time = inUtc(dateTime)
  // Google refuses times without seconds.
  return timeZone ? { dateTime: dateTime.replace(/[T ](\d\d:\d\d)$/, 'T$1:00'), timeZone } : time
}

function after(start: Time, { start: from, end: to }: Timed): Time {
  const length = from && to ? momentOf(to).getTime() - momentOf(from).getTime() : 0
  if (start.date) {
    // The end of whole days is the day after the last.
    const days = Math.max(1, Math.round(length / (24 * HOUR_MS)))
    const last = new Date(`${start.date}T00:00Z`)
    last.setUTCDate(last.getUTCDate() + days)
    return { date: last.toISOString().slice(0, 10) }
  }
  const { dateTime = '', timeZone } = start
  // Only the length matters here, so any time zone is right.
  const isWithout = !OFFSET.test(dateTime)
  const end = new Date(Date.parse(isWithout ? `${dateTime}Z` : dateTime) + (length || HOUR_MS)).toISOString()
  return { dateTime: isWithout ? end.replace('Z', '') : end, timeZone }
}

/** A time as people write it, if a record is nothing else. */
export function timeIn(record: object): string | undefined {
  const { dateTime, date, timeZone, ...others } = record as Time
  const time = date ?? dateTime?.replace('T', ' ')
  if (!time || (date && dateTime) || Object.keys(others).length > 0) return undefined
  return timeZone ? `${time} (${timeZone})` : time
}

/** What Microsoft gives for a time that never was. */
const NEVER = /^0001-01-01T/

const INSTANT = /^\d{4}-\d\d-\d\dT\d\d:\d\d(:\d\d(\.\d+)?)?(Z|[+-]\d\d:\d\d)$/

const onClock = (moment: Date): string => localMinute(moment).replace(' ', 'T')

/**
 * What a service has answered, with the times of the user's own clock. Microsoft gives those of Greenwich, and small models
 * tell them as they are.
 */
export function onOwnClock<T>(data: T): T {
  const shown = (value: unknown, isAllDay: boolean): unknown => {
    if (typeof value === 'string' && NEVER.test(value)) return undefined
    if (typeof value === 'string') return INSTANT.test(value) ? onClock(new Date(value)) : value
    if (Array.isArray(value)) return value.map(each => shown(each, isAllDay))
    if (typeof value !== 'object' || value === null) return value
    const time = value as Time
    const { dateTime = '', timeZone } = time
    // Whole days begin at midnight in every zone.
    if (isAllDay && dateTime) return { date: dateTime.slice(0, 10) }
    if (OFFSET.test(dateTime) || (dateTime && timeZone === 'UTC'))
      return { dateTime: onClock(momentOf(time)) }
    const isWhole = isAllDay || (value as { readonly isAllDay?: unknown }).isAllDay === true
    return Object.fromEntries(Object.entries(value).map(([name, each]) => [name, shown(each, isWhole)]))
  }
  return shown(data, false) as T
}
