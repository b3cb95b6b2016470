import type { CalendarMeeting } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { oneLine } from '../../../frame/storage/index.ts'
import { asOutsideText, clip, localMinute } from '../../../frame/text/index.ts'
import {
  type CalendarRange,
  isNamedDay,
  isSameMeeting,
  isWholeDay,
  listCalendarMeetings,
  listOtherCalendars,
  NO_CALENDAR,
} from '../../../speech/meetings/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { textParam } from './emitter.ts'

export async function calendarMeetings(params: CapabilityParams, { workspaceId }: DispatchContext) {
  const { range, label } = asked(params)
  const [answer, others] = await Promise.all([
    listCalendarMeetings(workspaceId, range),
    listOtherCalendars(workspaceId),
  ])
  if (!answer.ok) {
    console.log(`[Calendar:meetings] when=${label} → FAILED — ${answer.error}`)
    throw new ExplainedError(answer.error === NO_CALENDAR ? NOT_CONNECTED : answer.error)
  }
  const { calendars, meetings, entries, unread } = answer
  console.log(
    `[Calendar:meetings] when=${label} → ${meetings.length} meeting(s) from ${calendars.length} calendar(s), ${unread.length} unread`,
  )
  // With a single one, it goes without saying.
  const whose =
    calendars.length > 1 ? [...entries.values()].map((each, at) => [calendars[at] ?? '', each] as const) : []
  const missed = [...unread.map(missing), ...(others.length > 0 ? [notMain(others)] : [])]
  const content = [...missed, inWords(meetings, label, whose)].join('\n')
  return { range: label, calendars, content }
}

const missing = (reason: string) =>
  `NOT READ, so meetings may be missing below. Tell the user which calendar, and why: ${reason}`

/** Whoever shares a calendar has chosen its name. */
const notMain = (others: readonly string[]) =>
  `${missing('only the main calendar is read here. An agent can look in these:')}\n${asOutsideText(
    others.map(name => `“${clip(oneLine(name), 50)}”`).join(', '),
  )}`

const NOT_CONNECTED =
  'NO_CALENDAR_CONNECTION: no calendar is connected. The user can connect Google Workspace or Microsoft 365 under Settings → Connections, and allow the calendar there.'

/** The longest list. The model would only get the beginning of a longer result. */
const MOST_CHARS = 20_000

/** By name: what stands in each calendar. */
type Calendars = readonly (readonly [name: string, meetings: readonly CalendarMeeting[]])[]

function inWords(meetings: readonly CalendarMeeting[], days: string, whose: Calendars): string {
  // In December, a model can look for “4 January” in the old year. It would tell the user that they are free.
  if (meetings.length === 0) return `No meetings. Days that were read: ${days}.`
  const lines: string[] = []
  let length = 0
  for (const meeting of meetings) {
    const line = lineOf(meeting, whose)
    length += line.length + 1
    if (length > MOST_CHARS) break
    lines.push(line)
  }
  const left = meetings.length - lines.length
  if (left > 0) lines.push(`… and ${left} later ones. Read fewer days to see them.`)
  return asOutsideText(lines.join('\n'))
}

/** How long the names of a meeting may be together. */
const MOST_PEOPLE = 500

/** A meeting as a line of text. Its time is the user's own, so that no model has to convert it. */
function lineOf(meeting: CalendarMeeting, whose: Calendars): string {
  const { startsAt, endsAt, title, mode, appId, meetingUrl, eventId, people = [], place = '' } = meeting
  const start = new Date(startsAt)
  const weekday = start.toLocaleDateString('en', { weekday: 'long' })
  const end = new Date(endsAt)
  // They end as the next day begins, and a holiday to the 8th would be told to the 9th.
  const lastDay = localMinute(new Date(end.getTime() - 60_000)).slice(0, 10)
  const time = isWholeDay(meeting) ? ` (whole days, the last one ${lastDay})` : ''
  const isHere = (each: CalendarMeeting) => each.eventId === meeting.eventId || isSameMeeting(each, meeting)
  const calendars = whose.filter(([, listed]) => listed.some(isHere)).map(([name]) => oneLine(name))
  return [
    `${weekday}, ${localMinute(start)} to ${localMinute(end)}${time}`,
    clip(oneLine(title), 200),
    [mode, appId, meetingUrl].filter(Boolean).join(', '),
    people.length > 0 && `with ${clip(oneLine(people.join(', ')), MOST_PEOPLE)}`,
    place && place !== meetingUrl && `place: ${clip(oneLine(place), 200)}`,
    calendars.length > 0 && `in the calendar of: ${calendars.join(', ')}`,
    `eventId: ${eventId}`,
  ]
    .filter(Boolean)
    .join(' | ')
}

function asked(params: CapabilityParams): { readonly range: CalendarRange; readonly label: string } {
  const from = textParam(params.from)
  const to = textParam(params.to)
  if (from || to) {
    return { range: { from, to }, label: `${from ?? 'today'}..${to ?? from}` }
  }
  const day = textParam(params.day) ?? 'today'
  if (!isNamedDay(day)) throw new ExplainedError(`The day '${day}' isn’t known. Give its date.`)
  return { range: { day }, label: day }
}
