/*
 * Lists the calendar's meetings for a day or a span, in the workspace of the turn. The parameters
 * become a range for the query and a label for the log and the result.
 */
import { ExplainedError } from '../../errors/index.ts'
import { type CalendarRange, listCalendarMeetings } from '../../meetings/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import type { DispatchContext } from '../context.ts'
import { textOf } from './emitter.ts'

export async function calendarMeetings(params: CapabilityParams, { workspaceId }: DispatchContext) {
  const { range, label } = asked(params)
  const answer = await listCalendarMeetings(workspaceId, range)
  if (!answer.ok) {
    console.log(`[Calendar:meetings] when=${label} → FAILED — ${answer.error}`)
    throw new ExplainedError(answer.error)
  }
  const { provider, meetings } = answer
  console.log(`[Calendar:meetings] when=${label} → ${meetings.length} meeting(s) from ${provider}`)
  return { range: label, provider, meetings }
}

function asked(params: CapabilityParams): { readonly range: CalendarRange; readonly label: string } {
  const from = textOf(params.from)
  const to = textOf(params.to)
  if (from || to) {
    // Either end is enough, and then a day is ignored. The range leaves a missing end undefined;
    // the label fills it: 'Mon' alone gives 'Mon..Mon', an end 'Fri' alone 'today..Fri'.
    return { range: { from, to }, label: `${from ?? 'today'}..${to ?? from}` }
  }
  const day = textOf(params.day) ?? 'today'
  return { range: { day }, label: day }
}
