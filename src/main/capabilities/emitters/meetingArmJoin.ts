/*
 * Arms the joining of a meeting, at most one at a time for an event that is already armed. It
 * looks for an armed join first, and otherwise inserts a new one and reads it back before
 * reporting success.
 */
import { randomUUID } from 'node:crypto'
import type { MeetingApp, MeetingMode } from '../../../contract/index.ts'
import { ExplainedError } from '../../errors/index.ts'
import { armJoin, findArmedByEvent, getArmedJoin } from '../../meetings/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import { textOf } from './emitter.ts'

export function meetingArmJoin(params: CapabilityParams) {
  const eventId = String(params.eventId)
  const title = String(params.title)
  // A join with any other status doesn't count, so its event can be armed again.
  const armed = findArmedByEvent(eventId).find(({ status }) => status === 'armed')
  if (armed) {
    console.log(`[Meeting:armJoin] event '${eventId}' already armed (${armed.id}) — dedupe, no new row`)
    return { armedJoinId: armed.id, eventId, deduped: true }
  }

  const id = randomUUID()
  armJoin({
    id,
    eventId,
    title,
    startsAt: String(params.startsAt),
    endsAt: String(params.endsAt),
    mode: params.mode as MeetingMode,
    meetingUrl: textOf(params.meetingUrl),
    appId: textOf(params.appId) as MeetingApp | undefined,
  })
  // Success is judged by the stored row, not by the insert: a missing row, another status, event
  // or title throws.
  const kept = getArmedJoin(id)
  if (kept?.status !== 'armed' || kept.eventId !== eventId || kept.title !== title) {
    throw new ExplainedError(
      `armed join '${id}' for event '${eventId}' did not verify on readback after insert.`,
    )
  }
  console.log(`[Meeting:armJoin] armed '${title}' (event '${eventId}') as ${id}`)
  return { armedJoinId: id, eventId, deduped: false }
}
