import type { CalendarMeeting } from '../../../contract/index.ts'
import { push } from '../../frame/messages/index.ts'
import { DEFAULT_WS_ID, getAppPref, oneLine, setAppPref } from '../../frame/storage/index.ts'
import { localMinute } from '../../frame/text/index.ts'
import { getMainWindow } from '../../frame/window/index.ts'
import { isWholeDay } from './calendar/events.ts'
import { listCalendarMeetings, NO_CALENDAR, withoutCode } from './calendar/index.ts'

const LAST_SENT = 'meeting_brief_last_sent'
const APP_LABEL = { meet: 'Meet', teams: 'Teams', zoom: 'Zoom' } as const

let isAsked = false

/** Tells which meetings the day brings: once a day, after a start. */
export async function sendMorningBrief(): Promise<void> {
  if (isAsked) return
  isAsked = true
  const [today = ''] = localMinute(new Date()).split(' ')
  if (getAppPref(LAST_SENT) === today) return
  const answer = await listCalendarMeetings(DEFAULT_WS_ID)
  if (!answer.ok) {
    if (answer.error === NO_CALENDAR) return
    console.warn('[Meeting] morning brief fetch failed:', answer.error)
    // If nothing were said, the day would look free.
    const text = `I couldn’t read today’s meetings from your calendar. ${withoutCode(answer.error)}`
    push(getMainWindow(), 'meeting:brief', { text, meetings: [] })
    return
  }
  const meetings = [...answer.meetings]
  const unread = answer.unread.map(reason => `I couldn’t read the calendar of ${reason}`)
  if (meetings.length + unread.length === 0) return
  if (meetings.length > 0) setAppPref(LAST_SENT, today)
  const told = meetings.length > 0 ? [composeMeetingBrief(meetings)] : []
  push(getMainWindow(), 'meeting:brief', { text: [...told, ...unread].join('\n'), meetings })
}

export const composeMeetingBrief = (meetings: readonly CalendarMeeting[]): string =>
  ["Today's meetings:", ...meetings.map(lineOf)].join('\n')

function lineOf(meeting: CalendarMeeting): string {
  const { startsAt, endsAt, title, mode, appId } = meeting
  const [start, end] = [startsAt, endsAt].map(time => localMinute(new Date(time)).slice(-5))
  const time = isWholeDay(meeting) ? 'all day' : `${start}–${end}`
  return `• ${time} — ${oneLine(title)} (${mode}${appId ? ` · ${APP_LABEL[appId]}` : ''})`
}
