import type { CalendarMeeting, OkResult } from '../../../contract/index.ts'
import { address } from '../../addresses/index.ts'
import { listConnectionsTo, reasonOf, withServiceToken } from '../../connections/index.ts'
import { ExplainedError, forUser } from '../../errors/index.ts'
import { getJson, HttpError } from '../../http/index.ts'
import {
  type GoogleEvent,
  googleEventToMeeting,
  type MicrosoftEvent,
  microsoftEventToMeeting,
  takesPlace,
} from './events.ts'
import { type CalendarRange, type CalendarWindow, resolveCalendarWindow } from './range.ts'

export const NO_CALENDAR = 'NO_CALENDAR_CONNECTION'

/** Both services list an event as what they know of it. */
type CalendarEvent = GoogleEvent & MicrosoftEvent

interface Page {
  readonly items?: readonly CalendarEvent[]
  readonly nextPageToken?: string
  readonly value?: readonly CalendarEvent[]
  readonly '@odata.nextLink'?: string
}

interface Calendar {
  readonly provider: CalendarMeeting['provider']
  readonly service: string
  readonly platformId: string
  readonly headers?: Readonly<Record<string, string>>
  first(start: string, end: string): string
  eventsOf(page: Page): Page['items']
  next(page: Page, last: string): string | undefined
  meetingOf(event: CalendarEvent): CalendarMeeting
}

const GRAPH = `${address('microsoft-graph')}/v1.0/`

/** The first that is connected is read. */
const CALENDARS: readonly Calendar[] = [
  {
    provider: 'google',
    service: 'Google Calendar',
    platformId: 'google_workspace',
    first: (timeMin, timeMax) =>
      `${address('google-apis')}/calendar/v3/calendars/primary/events?${new URLSearchParams({
        timeMin,
        timeMax,
        singleEvents: 'true',
        orderBy: 'startTime',
        // No birthdays, absences or places of work.
        eventTypes: 'default',
        maxResults: '2500',
      })}`,
    eventsOf: ({ items }) => items,
    next({ nextPageToken }, last) {
      if (!nextPageToken) return undefined
      const page = new URL(last)
      page.searchParams.set('pageToken', nextPageToken)
      return page.href
    },
    meetingOf: googleEventToMeeting,
  },
  {
    provider: 'microsoft',
    service: 'Microsoft 365',
    platformId: 'microsoft_365',
    headers: { prefer: 'outlook.timezone="UTC"' },
    first: (startDateTime, endDateTime) =>
      `${GRAPH}me/calendarView?${new URLSearchParams({
        startDateTime,
        endDateTime,
        $top: '1000',
        $orderby: 'start/dateTime',
      })}`,
    eventsOf: ({ value }) => value,
    // The user's token is for the service alone.
    next: ({ '@odata.nextLink': link }) => (link?.startsWith(GRAPH) ? link : undefined),
    meetingOf: microsoftEventToMeeting,
  },
]

/** The user's meetings of a day or of several, the earliest first. A failure is a code, then a sentence for the user. */
export async function listCalendarMeetings(
  workspaceId: string,
  range: CalendarRange = { day: 'today' },
): Promise<
  OkResult<{
    readonly provider: CalendarMeeting['provider']
    readonly meetings: readonly CalendarMeeting[]
  }>
> {
  const [found] = CALENDARS.flatMap(calendar =>
    listConnectionsTo(workspaceId, calendar.platformId, 'Calendar').map(({ id }) => ({ id, calendar })),
  )
  if (!found) return { ok: false, error: NO_CALENDAR }
  const { id, calendar } = found
  try {
    const window = windowOf(range)
    const events = await withServiceToken(id, token => readEvents(calendar, window, token))
    const meetings = events.filter(takesPlace).map(calendar.meetingOf)
    return { ok: true, provider: calendar.provider, meetings: within(meetings, window) }
  } catch (error) {
    return { ok: false, error: explained(error) }
  }
}

function windowOf(range: CalendarRange): CalendarWindow {
  try {
    return resolveCalendarWindow(range)
  } catch (error) {
    throw new ExplainedError(`BAD_RANGE: ${forUser(error, 'calendar')}`)
  }
}

async function readEvents(calendar: Calendar, { start, end }: CalendarWindow, token: string) {
  const { service } = calendar
  const headers = { ...calendar.headers, authorization: `Bearer ${token}` }
  const events: CalendarEvent[] = []
  let next: string | undefined = calendar.first(start.toISOString(), end.toISOString())
  while (next) {
    const page: Page = await getJson(next, { service, headers })
    const listed = calendar.eventsOf(page)
    if (!Array.isArray(listed)) {
      throw new ExplainedError(`MALFORMED_RESPONSE: ${service} sent no list of events. Try again later.`)
    }
    events.push(...listed)
    next = calendar.next(page, next)
  }
  return events
}

/** The services also list what ends as the day begins, and whole days by another clock than the user's. */
function within(meetings: readonly CalendarMeeting[], { start, end }: CalendarWindow): CalendarMeeting[] {
  const startOf = ({ startsAt }: CalendarMeeting) => Date.parse(startsAt)
  return meetings
    .filter(
      meeting =>
        startOf(meeting) < end.getTime() &&
        (startOf(meeting) >= start.getTime() || Date.parse(meeting.endsAt) > start.getTime()),
    )
    .sort((a, b) => startOf(a) - startOf(b))
}

function explained(error: unknown): string {
  if (!(error instanceof HttpError)) return forUser(error, 'calendar')
  return error.status === null
    ? `NETWORK_ERROR: ${error.message}`
    : `HTTP_ERROR_${error.status}: ${reasonOf(error)}`
}
