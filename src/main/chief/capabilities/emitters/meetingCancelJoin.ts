import { ExplainedError } from '../../../frame/errors/index.ts'
import { fold } from '../../../frame/text/index.ts'
import {
  checkJoins,
  getArmedJoin,
  listArmedJoins,
  updateArmedJoinStatus,
} from '../../../speech/meetings/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'

export function meetingCancelJoin(params: CapabilityParams) {
  const named = String(params.eventId)
  const all = listArmedJoins('armed')
  const byTitle = all.filter(({ title }) => fold(title) === fold(named))
  const armed = all.find(join => join.eventId === named) ?? (byTitle.length === 1 ? byTitle[0] : undefined)
  if (!armed) {
    const others = all.map(join => `'${join.eventId}' (${join.title})`)
    throw new ExplainedError(`No armed join for event '${named}'. Armed: ${others.join(', ') || '(none)'}.`)
  }
  const { id, eventId } = armed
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
