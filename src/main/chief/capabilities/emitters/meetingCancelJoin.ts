import { ExplainedError } from '../../../frame/errors/index.ts'
import {
  checkJoins,
  findArmedByEvent,
  getArmedJoin,
  listArmedJoins,
  updateArmedJoinStatus,
} from '../../../speech/meetings/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'

export function meetingCancelJoin(params: CapabilityParams) {
  const eventId = String(params.eventId)
  const armed = findArmedByEvent(eventId).find(({ status }) => status === 'armed')
  if (!armed) {
    const others = listArmedJoins('armed').map(join => `'${join.eventId}' (${join.title})`)
    throw new ExplainedError(`No armed join for event '${eventId}'. Armed: ${others.join(', ') || '(none)'}.`)
  }
  const { id } = armed
  updateArmedJoinStatus(id, 'cancelled')
  if (getArmedJoin(id)?.status !== 'cancelled') {
    throw new ExplainedError(
      `armed join '${id}' for event '${eventId}' did not verify cancelled on readback.`,
    )
  }
  void checkJoins()
  console.log(`[Meeting:cancelJoin] cancelled armed join ${id} for event '${eventId}'`)
  return { armedJoinId: id, eventId, status: 'cancelled' }
}
