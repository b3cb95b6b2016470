import type { CalendarMeeting } from '../../../contract/index.ts'
import { showNotification } from '../../frame/notifications/index.ts'
import { DEFAULT_WS_ID } from '../../frame/storage/index.ts'
import { clipLine, fold, localMinute } from '../../frame/text/index.ts'
import { type ArmedJoin, followEvent, listArmedJoins, updateArmedJoinStatus } from './armedJoins.ts'
import { listCalendarMeetings, NO_CALENDAR } from './calendar/index.ts'

const READ_EVERY_MS = 5 * 60_000
const DAY_MS = 24 * 3_600_000
/** A meeting that was put off is looked for until so long after the last one. */
const LATER_MS = 14 * DAY_MS
/** The calendar is read for no longer than 400 days. */
const LATEST_MS = 390 * DAY_MS

let readAt = 0

const dayOf = (time: number) => localMinute(new Date(time)).slice(0, 10)

/** While the user is to be reminded of meetings, follows those that are moved or cancelled in the calendar. */
export async function followMoved(): Promise<void> {
  const now = Date.now()
  const starts = listArmedJoins('armed').map(({ startsAt }) => Date.parse(startsAt))
  if (starts.length === 0 || now - readAt < READ_EVERY_MS) return
  readAt = now
  const to = dayOf(Math.min(now + LATEST_MS, Math.max(now, ...starts) + LATER_MS))
  const answer = await listCalendarMeetings(DEFAULT_WS_ID, { from: dayOf(now), to })
  if (!answer.ok) {
    if (answer.error !== NO_CALENDAR) console.warn('[Meeting] moved meetings are not known:', answer.error)
    return
  }
  // Some may have been dismissed meanwhile.
  for (const join of listArmedJoins('armed')) {
    const event = answer.meetings.find(({ eventId }) => eventId === join.eventId)
    if (event) followEvent(join, event)
    else if (isCancelled(join, answer.entries.get(join.calendarId ?? ''))) {
      updateArmedJoinStatus(join.id, 'cancelled')
      console.log(`[Meeting] armed join ${join.id} cancelled — its event is gone from the calendar`)
      showNotification({
        title: `“${clipLine(join.title, 80)}” is gone from your calendar`,
        body: 'It was deleted, declined or put off for weeks, so you won’t be reminded of it.',
      })
    }
  }
}

/**
 * Whether a meeting that is about to begin has gone from its calendar. One of the same name on that day may be it: an
 * event gets another id when it becomes a series.
 */
function isCancelled(join: ArmedJoin, entries: readonly CalendarMeeting[] | undefined): boolean {
  const { eventId, title, eventStartsAt = '' } = join
  const start = new Date(eventStartsAt)
  if (!entries || !(start.getTime() < Date.now() + DAY_MS)) return false
  // What was on earlier days isn't read: a computer that was off since then would take it for deleted.
  if (dayOf(start.getTime()) < dayOf(Date.now())) return false
  const isLike = (entry: CalendarMeeting) =>
    fold(entry.title) === fold(title) && dayOf(Date.parse(entry.startsAt)) === dayOf(start.getTime())
  return !entries.some(entry => entry.eventId === eventId || isLike(entry))
}
