import type { CalendarMeeting } from '../../../../contract/index.ts'
import { fold } from '../../../frame/text/index.ts'

/** A meeting as one of the user's calendars has it. */
export interface Entry {
  readonly meeting: CalendarMeeting
  /**
   * The invitation's id, which is the same in every calendar. Microsoft gives each date of a series an id of its own.
   */
  readonly uid?: string | undefined
}

type Told = Pick<CalendarMeeting, 'title' | 'startsAt' | 'endsAt'> & {
  readonly meetingUrl?: string | null | undefined
}

/** Whether two calendars, or two tellings of one, mean the same meeting. */
export function isSameMeeting(one: Told, other: Told): boolean {
  const isAt = (time: 'startsAt' | 'endsAt') => Date.parse(one[time]) === Date.parse(other[time])
  if (!isAt('startsAt')) return false
  const hasSameCall = Boolean(one.meetingUrl) && one.meetingUrl === other.meetingUrl
  return hasSameCall || (isAt('endsAt') && fold(one.title) === fold(other.title))
}

/**
 * All meetings, each once. It is shown as in the first calendar that has it; if that one has no address for the call,
 * another one's is taken.
 */
export function merged(calendars: readonly (readonly Entry[])[]): CalendarMeeting[] {
  const found = new Map<number, (Entry & { readonly calendar: number })[]>()
  for (const [calendar, entries] of calendars.entries()) {
    for (const entry of entries) {
      const { uid, meeting } = entry
      const atThatTime = found.get(Date.parse(meeting.startsAt)) ?? []
      const known = atThatTime.find(
        other =>
          other.calendar !== calendar &&
          ((uid !== undefined && uid === other.uid) || isSameMeeting(meeting, other.meeting)),
      )
      if (!known) atThatTime.push({ ...entry, calendar })
      else if (!known.meeting.meetingUrl) {
        const { mode, appId, meetingUrl } = meeting
        atThatTime[atThatTime.indexOf(known)] = {
          ...known,
          meeting: { ...known.meeting, mode, appId, meetingUrl },
        }
      }
      found.set(Date.parse(meeting.startsAt), atThatTime)
    }
  }
  return [...found.values()].flat().map(({ meeting }) => meeting)
}
