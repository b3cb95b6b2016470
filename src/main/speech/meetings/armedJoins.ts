import type { CalendarMeeting, MeetingApp, MeetingMode } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { table, value } from '../../frame/storage/index.ts'
import { findInCalendar } from './calendar/index.ts'

/** A calendar meeting that the user is to be offered to join when it starts. */
export interface ArmedJoin {
  readonly id: string
  readonly eventId: string
  readonly title: string
  readonly startsAt: string
  readonly endsAt: string
  readonly mode: MeetingMode
  readonly meetingUrl?: string
  readonly appId: MeetingApp | null
  readonly status: 'armed' | 'joined' | 'expired' | 'cancelled'
  /** When the meeting begins by the calendar, as far as that is known. The user can want its reminder at another time. */
  readonly eventStartsAt?: string | undefined
  /** The account in whose calendar it stands, likewise. */
  readonly calendarId?: string | undefined
}

const optional = {
  read: (stored: unknown) => (stored as string | null) ?? undefined,
  write: (given: string | undefined) => given ?? null,
}

const joins = table<ArmedJoin>('armed_joins', {
  id: value(),
  eventId: value(),
  title: value(),
  startsAt: value(),
  endsAt: value(),
  mode: value(),
  meetingUrl: optional,
  appId: value(),
  status: value(),
  eventStartsAt: optional,
  calendarId: optional,
})

export type NewArmedJoin = Omit<ArmedJoin, 'status' | 'appId' | 'eventStartsAt' | 'calendarId'> & {
  readonly appId?: MeetingApp
}

/**
 * Remembers to offer the meeting when it starts, or changes what is remembered of it. Fails if a time can't be read.
 */
export function armJoin({ id, ...given }: NewArmedJoin): ArmedJoin {
  const times = joinTimes(given)
  const inCalendar = findInCalendar(given.eventId)
  const join = { ...given, ...times, ...inCalendar, appId: given.appId ?? null, status: 'armed' } as const
  return joins.update(id, join) ?? joins.insert({ id, ...join })
}

/** So long before a meeting, its reminder can be wanted. */
const EARLIEST_MS = 60 * 60_000

const isJustBefore = (reminder: number, start: number) => reminder <= start && reminder >= start - EARLIEST_MS

/** When the meeting itself begins. Long before that, the reminder may be for another time, of which only the user knows. */
export function meetingStart({ startsAt, eventStartsAt = '' }: ArmedJoin) {
  const [wanted, start] = [Date.parse(startsAt), Date.parse(eventStartsAt)]
  if (!(start > wanted)) return { startsAt }
  return { startsAt: eventStartsAt, ...(!isJustBefore(wanted, start) && { isByCalendar: true as const }) }
}

/** Takes over from the calendar what was changed there: when the meeting is, and the call's address. */
export function followEvent({ id, mode, ...join }: ArmedJoin, event: CalendarMeeting): void {
  const { startsAt, endsAt } = joinTimes(event)
  const { meetingUrl, appId } = event
  const call = mode === 'virtual' && meetingUrl && { meetingUrl, appId }
  const { calendarId } = findInCalendar(event.eventId) ?? {}
  const [start, before] = [startsAt, join.eventStartsAt ?? ''].map(Date.parse) as [number, number]
  if (start === before) {
    // A reminder for another time has an end of its own.
    const isTheirs = isJustBefore(Date.parse(join.startsAt), start)
    joins.update(id, { calendarId, ...call, ...(isTheirs && { endsAt }) })
    return
  }
  let wanted = Date.parse(join.startsAt)
  // Who wanted it a quarter of an hour before wants that at the new time, too.
  if (isJustBefore(wanted, before)) wanted += start - before
  else if (!isJustBefore(wanted, start)) wanted = start
  const moved = { startsAt: new Date(wanted).toISOString(), endsAt, eventStartsAt: startsAt }
  joins.update(id, { ...moved, calendarId, ...call })
}

/** When a meeting begins and ends. Fails if these times make no sense. */
export function joinTimes(given: Pick<NewArmedJoin, 'startsAt' | 'endsAt'>) {
  const [startsAt, endsAt] = [instant(given.startsAt), instant(given.endsAt)]
  if (endsAt < startsAt) {
    throw new ExplainedError(`The meeting would end at ${given.endsAt}, before it starts.`)
  }
  return { startsAt, endsAt }
}

/** A time without an offset is in the user's own time zone. */
function instant(time: string): string {
  const date = new Date(time)
  if (Number.isNaN(date.getTime())) {
    throw new ExplainedError(`“${time}” is no time. Write one such as 2026-03-04T09:00.`)
  }
  return date.toISOString()
}

export const getArmedJoin = (id: string): ArmedJoin | null => joins.get(id)

/** The joins for an event of the calendar, whatever has become of them. */
export const findArmedByEvent = (eventId: string): ArmedJoin[] => joins.where({ eventId })

/** The latest start first. */
export const listArmedJoins = (status: ArmedJoin['status']): ArmedJoin[] =>
  joins.where({ status }, 'ORDER BY starts_at DESC')

export function updateArmedJoinStatus(id: string, status: ArmedJoin['status']): void {
  joins.update(id, { status })
}
