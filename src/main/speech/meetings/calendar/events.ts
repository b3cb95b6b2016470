import type { CalendarMeeting } from '../../../../contract/index.ts'
import { findMeetingUrlIn } from './links.ts'
import { localMidnight, parseLocalDate } from './range.ts'

/** What both services tell of an event; each leaves out what it doesn't know. */
interface EventPlace {
  readonly hangoutLink?: string
  readonly conferenceData?: { readonly entryPoints?: readonly { readonly uri?: string }[] }
  readonly onlineMeeting?: { readonly joinUrl?: string } | null
  readonly location?: string | { readonly displayName?: string }
  readonly description?: string
  readonly body?: { readonly content?: string }
}

interface Person {
  readonly email?: string
  readonly displayName?: string
  readonly self?: boolean
  /** A room, or something else that is booked. */
  readonly resource?: boolean
  readonly responseStatus?: string
  readonly type?: string
  readonly emailAddress?: { readonly name?: string; readonly address?: string }
  readonly status?: { readonly response?: string }
}

interface EventPeople {
  readonly organizer?: Person
  /** Whether the user is the organizer. */
  readonly isOrganizer?: boolean
  readonly attendees?: readonly Person[]
}

export interface GoogleEvent extends EventPlace, EventPeople {
  readonly id: string
  readonly iCalUID?: string
  readonly summary?: string
  readonly status?: string
  readonly start?: GoogleTime
  readonly end?: GoogleTime
}

interface GoogleTime {
  readonly dateTime?: string
  /** Set in place of a time if the event takes the whole day. */
  readonly date?: string
}

export interface MicrosoftEvent extends EventPlace, EventPeople {
  readonly id: string
  readonly iCalUId?: string
  readonly subject?: string
  readonly isAllDay?: boolean
  readonly isCancelled?: boolean
  readonly responseStatus?: { readonly response?: string }
  readonly start?: MicrosoftTime
  readonly end?: MicrosoftTime
}

interface MicrosoftTime {
  readonly dateTime?: string
  readonly timeZone?: string
}

export const locationOf = ({ location }: EventPlace): string | undefined =>
  (typeof location === 'string' ? location : location?.displayName) || undefined

/** What Google names as organizer where nobody is. */
const NOBODY = /calendar\.google\.com$/

/** Who takes part beside the user, whose own address is given if it is known. */
export function peopleIn({ organizer, isOrganizer, attendees = [] }: EventPeople, own = ''): string[] {
  const addressOf = ({ email, emailAddress }: Person) => (email ?? emailAddress?.address ?? '').toLowerCase()
  const users = [own.toLowerCase(), isOrganizer && organizer ? addressOf(organizer) : '']
  const people = new Map<string, string>()
  for (const person of organizer ? [organizer, ...attendees] : attendees) {
    const address = addressOf(person)
    const name = person.displayName || person.emailAddress?.name || address
    const isThing = person.resource || person.type === 'resource' || NOBODY.test(address)
    const hasDeclined = [person.responseStatus, person.status?.response].includes('declined')
    if (!name || person.self || isThing || hasDeclined || users.includes(address)) people.delete(address)
    else people.set(address, name)
  }
  return [...people.values()]
}

type Mode = Pick<CalendarMeeting, 'mode' | 'appId' | 'meetingUrl'>

/** Whether a call is part of the event, wherever its address stands. */
export function inferMeetingMode(event: EventPlace): Mode {
  const { hangoutLink, conferenceData, onlineMeeting, description, body } = event
  const places = [
    // Google adds a call of its own to each invitation, also where everybody meets in another.
    locationOf(event),
    hangoutLink,
    ...(conferenceData?.entryPoints ?? []).map(({ uri }) => uri),
    onlineMeeting?.joinUrl,
    description,
    body?.content,
  ]
  for (const place of places) {
    const call = findMeetingUrlIn(place ?? undefined)
    if (call) return { mode: 'virtual', ...call }
  }
  return { mode: 'in-person', appId: null, meetingUrl: null }
}

const midnightOf = (date: string): string => parseLocalDate(date.slice(0, 10))?.toISOString() ?? ''

const googleTime = ({ dateTime, date }: GoogleTime = {}): string => dateTime ?? (date ? midnightOf(date) : '')

export const googleEventToMeeting = (event: GoogleEvent): CalendarMeeting => ({
  eventId: event.id,
  title: event.summary || '(untitled)',
  startsAt: googleTime(event.start),
  endsAt: googleTime(event.end),
  ...inferMeetingMode(event),
  provider: 'google',
})

function microsoftTime({ dateTime = '', timeZone }: MicrosoftTime = {}, isAllDay?: boolean): string {
  if (dateTime && isAllDay) return midnightOf(dateTime)
  // Without the "Z", the time would be taken for the user's own.
  return dateTime && timeZone === 'UTC' && !dateTime.endsWith('Z') ? `${dateTime}Z` : dateTime
}

export const microsoftEventToMeeting = (event: MicrosoftEvent): CalendarMeeting => ({
  eventId: event.id,
  title: event.subject || '(untitled)',
  startsAt: microsoftTime(event.start, event.isAllDay),
  endsAt: microsoftTime(event.end, event.isAllDay),
  ...inferMeetingMode(event),
  provider: 'microsoft',
})

/** Cancelled events and declined invitations stay in the calendar. */
export const takesPlace = (event: GoogleEvent & MicrosoftEvent): boolean =>
  event.status !== 'cancelled' &&
  !event.isCancelled &&
  event.responseStatus?.response !== 'declined' &&
  !event.attendees?.some(({ self, responseStatus }) => self && responseStatus === 'declined')

/** Whether a meeting lasts from midnight to midnight by the user's clock. */
export function isWholeDay({ startsAt, endsAt }: CalendarMeeting): boolean {
  const [start, end] = [new Date(startsAt), new Date(endsAt)]
  const isMidnight = (time: Date) => time.getTime() === localMidnight(time).getTime()
  return start < end && isMidnight(start) && isMidnight(end)
}
