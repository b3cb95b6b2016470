import { randomUUID } from 'node:crypto'
import type { MeetingApp, MeetingMode } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import {
  armJoin,
  checkJoins,
  findArmedByEvent,
  isSameMeeting,
  joinTimes,
  listArmedJoins,
} from '../../../speech/meetings/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'
import { textParam } from './emitter.ts'

/** Fails if a meeting's times make no sense. This is also checked before the user is asked. */
export function refuseTimes({ title, startsAt, endsAt }: CapabilityParams): void {
  if (Date.parse(String(endsAt)) <= Date.now()) {
    throw new ExplainedError(`“${title}” is over: it ended at ${endsAt}. Nothing was armed.`)
  }
  joinTimes({ startsAt: String(startsAt), endsAt: String(endsAt) })
}

/**
 * Reminds the user of a meeting. If it has a reminder already, that gets the new times, since the meeting may have been
 * moved.
 */
export function meetingArmJoin(params: CapabilityParams) {
  const eventId = String(params.eventId)
  const title = String(params.title)
  refuseTimes(params)
  const meeting = {
    eventId,
    title,
    startsAt: String(params.startsAt),
    endsAt: String(params.endsAt),
    mode: params.mode as MeetingMode,
    meetingUrl: textParam(params.meetingUrl),
    appId: textParam(params.appId) as MeetingApp | undefined,
  }
  const armed =
    findArmedByEvent(eventId).find(({ status }) => status === 'armed') ??
    // The same meeting has another id in each of the user's calendars.
    listArmedJoins('armed').find(join => isSameMeeting(join, meeting))
  const { id, startsAt } = armJoin({ id: armed?.id ?? randomUUID(), ...meeting })
  void checkJoins()
  console.log(`[Meeting:armJoin] ${armed ? 're-armed' : 'armed'} event '${eventId}' as ${id} for ${startsAt}`)
  return { armedJoinId: id, eventId, startsAt, deduped: Boolean(armed) }
}
