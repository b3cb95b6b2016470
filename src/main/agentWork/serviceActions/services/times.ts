import { ExplainedError } from '../../../frame/errors/index.ts'
import { localMinute } from '../../../frame/text/index.ts'
import { inUtc } from '../../../services/connections/index.ts'
import type { Input } from '../action.ts'
import { Unclear } from './operation.ts'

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
  /** Microsoft’s sign for whole days. Their times are midnights in Greenwich. */
  readonly isAllDay?: boolean | null
  /** `seriesMaster` of a whole series, at Microsoft. */
  readonly type?: string
  /** Of a whole series: its rule. */
  readonly recurrence?: unknown
}

const HOUR_MS = 3_600_000
const OFFSET = /(Z|[+-]\d\d:\d\d)$/
const DAY = /^\d{4}-\d\d-\d\d$/
const MIDNIGHT = /T00:00(:00(\.0+)?)?Z?$/

/** Times without an offset are UTC where the event says so; Microsoft leaves the sign out. */
export function momentOf({ dateTime = '', date, timeZone }: Time = {}): Date {
  if (date) return new Date(`${date}T00:00`)
  const isWithout = timeZone === 'UTC' && !OFFSET.test(dateTime)
  return new Date(isWithout ? `${dateTime}Z` : dateTime)
}

/** What a model has written for a time, of whole days as a day. */
function timeOf(written: unknown): Time {
  const time: Time = typeof written === 'string' ? { dateTime: written } : Object(written)
  return DAY.test(time.dateTime ?? '') ? { date: time.dateTime } : time
}

/** Whether a model has written the time that is there. */
export function isSameTime(written: unknown, there?: Time): boolean {
  const time = timeOf(written)
  if (there?.date) return (time.date ?? time.dateTime?.replace(MIDNIGHT, '')) === there.date
  return momentOf(time).getTime() === momentOf(there).getTime()
}

/** The times of an event, of whole days as days in both calendars. */
export function timesInDays({ start, end, isAllDay }: Timed): Timed {
  const dayOf = (time?: Time) => (time?.dateTime ? { date: time.dateTime.slice(0, 10) } : time)
  return isAllDay ? { start: dayOf(start), end: dayOf(end) } : { start, end }
}

/** The whole days on which an event is, with the day after the last as its end. */
function daysOf({ start, end }: Timed): Timed {
  if (!start || !end) return {}
  const [first, last] = [momentOf(start), new Date(momentOf(end).getTime() - 1)].map(at =>
    localMinute(at).slice(0, 10),
  )
  return { start: { date: first }, end: after({ date: last }, {}) }
}

/**
 * With the sign for whole days, where a model says by days alone that a meeting becomes one: it gives the day after the last one
 * as its end. The day on which it is already keeps the hour, since that may only say which event is meant.
 */
export function withAllDaySign(input: Input, present: Timed = {}): Input {
  const own = timesInDays(present)
  const { start, end } = daysOf(own)
  const [first = '', last = ''] = [input.start, input.end].map(written => timeOf(written).date ?? '')
  if (!first || !start?.date || !end?.date || own.start?.date) return input
  const isAsLong = Date.parse(last) - Date.parse(first) === Date.parse(end.date) - Date.parse(start.date)
  // What lasts until midnight moves by the same two days.
  const isMove = first !== start.date && localMinute(momentOf(own.end)).endsWith(' 00:00')
  return isAsLong && !isMove ? { ...input, isAllDay: true } : input
}

/**
 * The fields with times in a form that calendars accept. If only the day of an event changes, it keeps its hour, and whole
 * days stay whole. If no end is given, it stays as long as it was; a new event lasts an hour, or the day that was named.
 * Google gets the zone as well, by which it repeats a series. Microsoft gets the times of Greenwich, or for a series those of the
 * user's clock, and a sign for whole days.
 */
export function withCalendarTimes(given: Input, present: Timed = {}, isMicrosoft = false): Input {
  const input = withoutOldTimes(
    Object.fromEntries(Object.entries(given).filter(([name, value]) => !isBlankTime(name, value))),
    present,
  )
  const { date, dateTime } = timeOf(input.start)
  refuseNoDay(date || dateTime || '')
  const { isAllDay, ...others } = input
  // Small models say “false” to whatever they are offered, and a holiday would get an hour.
  if (!input.start && !input.end) {
    if (!isAllDay || !present.start || present.isAllDay) return others
    const date = localMinute(momentOf(present.start)).slice(0, 10)
    return withCalendarTimes({ ...input, start: { date } }, present, isMicrosoft)
  }
  // An hour says more than the sign for whole days.
  const isMarked = isAllDay === true && ![input.start, input.end].some(hasHour)
  const zone = isMicrosoft ? undefined : ownZone()
  const own = timesInDays(present)
  const wasWhole = Boolean(own.start?.date)
  const wanted = timesInDays({ ...(input as Timed), isAllDay: isMarked })
  const kept = isMarked ? {} : own
  const begins = settled(wanted.start || (wasWhole && own.start), kept.start, zone)
  const ends = settled(wanted.end, kept.end, zone)
  const isWhole = !(begins?.dateTime || ends?.dateTime)
  // Nothing lasts from a day to an hour.
  const alike = (time?: Time) =>
    time?.date && !isWhole ? timed(`${time.date}T00:00`, own.start, zone) : time
  const start = alike(begins)
  const isEmpty = isWhole && start?.date && ends?.date && ends.date <= start.date
  const end = isEmpty
    ? after(start, {})
    : (alike(ends) ?? (start && after(start, wasWhole === isWhole ? own : isWhole ? daysOf(own) : {})))
  const isSeries = isMicrosoft && present.type === 'seriesMaster'
  const [first, last] = isSeries ? [start, end].map(inOwnZone) : [start, end]
  const times = { ...(first && { start: first }), end: last }
  if (zone && own.start && wasWhole !== isWhole) {
    // What was there has to be removed, since Google refuses an event with both a day and an hour.
    const old = { [wasWhole ? 'date' : 'dateTime']: null }
    return { ...others, start: { ...start, ...old }, end: { ...end, ...old } }
  }
  if (zone || (!isWhole && !wasWhole)) return { ...others, ...times }
  return {
    ...input,
    ...(isWhole ? { start: midnightOf(start), end: midnightOf(end) } : times),
    isAllDay: isWhole,
  }
}

/**
 * Fails for the start of an event on a day such as 31 April, which would be read as 1 May. For its end, models count on from the
 * last day of a month.
 */
function refuseNoDay(written: string): void {
  const [, day, year, month, date] = /^((\d{4})-(\d\d)-(\d\d))/.exec(written.trim()) ?? []
  const days = new Date(Date.UTC(Number(year), Number(month), 0)).getUTCDate()
  if (!day || Number(date) <= days || Number(month) > 12) return
  // A model would choose another day by itself.
  throw new Unclear(`There is no ${day}: that month has ${days} days. Say which day is meant.`)
}

/**
 * Without the times that were there, where a model passes them along and they no longer fit: those of an event that is to last
 * all day, and the end of one that goes to another day, to a later hour, or from whole days to an hour.
 */
function withoutOldTimes(input: Input, present: Timed): Input {
  const own = timesInDays(present)
  const { start, end, ...others } = input
  if (!own.start || !own.end || !end || !isSameTime(end, own.end)) return input
  const becomesWhole = input.isAllDay === true && !own.start.date
  if (!start || isSameTime(start, own.start)) return becomesWhole ? others : input
  if (own.start.date ? hasHour(start) : becomesWhole && !hasHour(start)) return { ...others, start }
  const begins = settled(start, own.start)
  const until = (time?: Time) => momentOf(own.end).getTime() - momentOf(time).getTime()
  const [day, first] = [begins, own.start].map(time => momentOf(time).toDateString())
  // A meeting doesn’t come to last from one day to the next, but a night or a holiday can begin earlier.
  const isElsewhere =
    until(begins) <= 0 || (day !== first && until(begins) > HALF_DAY_MS && until(own.start) < HALF_DAY_MS)
  return isElsewhere ? { ...others, start } : input
}

const WEEK_MS = 7 * 24 * HOUR_MS
const HALF_DAY_MS = 12 * HOUR_MS

/**
 * Fails where a series that has begun would begin anew. Models have read its next date, and give that with the new hour: all
 * dates before it would be gone.
 */
export function refuseLaterSeriesStart({ start }: Timed, { start: first, recurrence }: Timed = {}): void {
  if (!recurrence || !first || !start) return
  const [from, to] = [momentOf(first), momentOf(start)]
  if (from.getTime() > Date.now() || to.getTime() - from.getTime() < WEEK_MS) return
  const [[day], [later, hour]] = [localMinute(from).split(' '), localMinute(to).split(' ')]
  throw new ExplainedError(
    `This series began on ${day}, and all its dates before ${later} would be gone. To change its hour, give its first day with the new one: ${day}T${hour}.`,
  )
}

/** Small models send the empty form of a time that doesn't change. */
function isBlankTime(name: string, value: unknown): boolean {
  const { dateTime, date }: Time = typeof value === 'string' ? { dateTime: value } : Object(value)
  return ['start', 'end'].includes(name) && !dateTime && !date
}

function hasHour(written: unknown): boolean {
  const { dateTime = '' }: Time =
    typeof written === 'string' ? { dateTime: written } : ((written || {}) as Time)
  return /T\d/.test(dateTime) && !MIDNIGHT.test(dateTime)
}

const midnightOf = (day: Time = {}): Time => ({ dateTime: `${day.date}T00:00:00`, timeZone: 'UTC' })

/** An instant, for Google with the zone in which the event was made. */
const timed = (written: string, own?: Time, zone?: string): Time => ({
  ...inUtc(written),
  ...(zone && { timeZone: own?.timeZone ?? zone }),
})

/** An instant as the user's own clock shows it. */
const inOwnZone = (time?: Time): Time | undefined =>
  time?.dateTime && time.timeZone === 'UTC'
    ? { dateTime: `${onClock(momentOf(time))}:00`, timeZone: ownZone() }
    : time

const ownZone = (): string => Intl.DateTimeFormat().resolvedOptions().timeZone

function settled(written: unknown, own?: Time, zone?: string): Time | undefined {
  if (!written) return undefined
  const { dateTime, date, timeZone }: Time = typeof written === 'string' ? { dateTime: written } : written
  const named = date ?? (own?.date ? dateTime?.replace(MIDNIGHT, '') : dateTime) ?? ''
  if (DAY.test(named) && !Number.isNaN(Date.parse(named))) {
    if (!own?.dateTime) return { date: named }
    const at = momentOf(own)
    const hour = [at.getHours(), at.getMinutes()].map(part => String(part).padStart(2, '0')).join(':')
    return timed(`${named}T${hour}`, own, zone)
  }
  const moment = dateTime || date
  if (!moment) return { date }
  // This throws if it isn't a time.
  const time = timed(moment, own, zone)
  // An instant is the same in every zone, and small models give it that of Greenwich.
  if (!timeZone || (zone && timeZone === 'UTC' && OFFSET.test(moment))) return time
  // Google refuses times without seconds.
  return { dateTime: moment.replace(/[T ](\d\d:\d\d)$/, 'T$1:00'), timeZone }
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

/** The last of some whole days, for which calendars give the day after it. */
export function lastDay(end: Time): Time {
  if (!end.date) return end
  const last = new Date(`${end.date}T00:00Z`)
  last.setUTCDate(last.getUTCDate() - 1)
  return { ...end, date: last.toISOString().slice(0, 10) }
}

const INSTANTS = /\d{4}-\d\d-\d\dT[\d:.]+(?:Z|[+-]\d\d:\d\d)/g
const EDGE_OF_DAY = /T(00:00|23:59)[\d:.]*(Z|\+00:00)$/

/**
 * What a list is asked for, with the user's own days. Models write them with the sign for Greenwich, as all examples for these
 * services do: in Auckland, today's mails would begin at 13:00. An hour of another kind beside them shows that they were counted.
 */
export function withLocalDays(input: Input): Input {
  const told = JSON.stringify(input)
  const areDays = told.match(INSTANTS)?.every(time => EDGE_OF_DAY.test(time))
  const own = (time: string) => inUtc(time.replace(/(Z|\+00:00)$/, '')).dateTime
  return areDays ? JSON.parse(told.replace(INSTANTS, own)) : input
}

/** What a service has answered, with the last of each event's whole days. A holiday to the 8th would be told to the 9th. */
const withLastDays = (data: unknown): unknown =>
  typeof data === 'object'
    ? JSON.parse(JSON.stringify(data), (name, value) =>
        name === 'end' && DAY.test(value?.date) ? { ...value, lastDay: lastDay(value).date } : value,
      )
    : data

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
export function withLocalTimes<T>(data: T): T {
  const shown = (value: unknown, isAllDay: boolean): unknown => {
    if (typeof value === 'string' && NEVER.test(value)) return undefined
    if (typeof value === 'string') return INSTANT.test(value) ? onClock(new Date(value)) : value
    if (Array.isArray(value)) return value.map(each => shown(each, isAllDay))
    if (typeof value !== 'object' || value === null) return value
    const time = value as Time
    const { dateTime = '', timeZone } = time
    // Whole days begin at midnight in every zone.
    if (isAllDay && dateTime) return { date: dateTime.slice(0, 10) }
    if (OFFSET.test(dateTime) || (dateTime && ['UTC', ownZone()].includes(timeZone ?? '')))
      return { dateTime: onClock(momentOf(time)) }
    const isWhole = isAllDay || (value as { readonly isAllDay?: unknown }).isAllDay === true
    return Object.fromEntries(Object.entries(value).map(([name, each]) => [name, shown(each, isWhole)]))
  }
  return shown(data, false) as T
}

/** What a service has given, with its times and days as the user would tell them. */
export const withReadableTimes = (data: unknown): unknown => withLastDays(withLocalTimes(data))
