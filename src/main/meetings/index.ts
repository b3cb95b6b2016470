import type { CalendarMeeting, OkResult } from '../../contract/index.ts'
import { ExplainedError } from '../errors/index.ts'
import type { ArmedJoin, NewArmedJoin } from './armedJoins.ts'

export {
  type ArmedJoin,
  findArmedByEvent,
  getArmedJoin,
  listArmedJoins,
  type NewArmedJoin,
  updateArmedJoinStatus,
} from './armedJoins.ts'

/** Nothing would offer the join when the meeting starts, so none is promised. */
export function armJoin(_join: NewArmedJoin): ArmedJoin {
  throw new ExplainedError('Arming a meeting join is not available yet.')
}

export type CalendarRange =
  { readonly day: string } | { readonly from: string | undefined; readonly to: string | undefined }

export async function listCalendarMeetings(
  _workspaceId: string,
  _range: CalendarRange,
): Promise<
  OkResult<{
    readonly provider: CalendarMeeting['provider']
    readonly meetings: readonly CalendarMeeting[]
  }>
> {
  return { ok: false, error: 'Reading your calendar is not available yet.' }
}

export { registerMeetingIpc } from './channels.ts'
export { endInterruptedMeetings } from './recovery.ts'
