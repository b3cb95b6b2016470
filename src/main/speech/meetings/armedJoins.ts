import type { MeetingApp, MeetingMode } from '../../../contract/index.ts'
import { ExplainedError } from '../../frame/errors/index.ts'
import { table, value } from '../../frame/storage/index.ts'

/** A calendar meeting that the user is to be offered to join when it starts. */
export interface ArmedJoin {
  readonly id: string
  readonly eventId: string
  readonly title: string
  readonly startsAt: string
  readonly endsAt: string
  readonly mode: MeetingMode
  readonly meetingUrl?: string
  readonly appId: MeetingApp | null
  readonly status: 'armed' | 'joined' | 'expired' | 'cancelled'
}

const joins = table<ArmedJoin>('armed_joins', {
  id: value(),
  eventId: value(),
  title: value(),
  startsAt: value(),
  endsAt: value(),
  mode: value(),
  meetingUrl: { read: stored => (stored as string | null) ?? undefined, write: url => url ?? null },
  appId: value(),
  status: value(),
})

export type NewArmedJoin = Omit<ArmedJoin, 'status' | 'appId'> & { readonly appId?: MeetingApp }

/**
 * Remembers to offer the meeting when it starts, or changes what is remembered of it. Fails if a time can't be read.
 */
export function armJoin({ id, ...given }: NewArmedJoin): ArmedJoin {
  const join = { ...given, ...joinTimes(given), appId: given.appId ?? null, status: 'armed' } as const
  return joins.update(id, join) ?? joins.insert({ id, ...join })
}

/** When a meeting begins and ends. Fails if these times make no sense. */
export function joinTimes(given: Pick<NewArmedJoin, 'startsAt' | 'endsAt'>) {
  const [startsAt, endsAt] = [instant(given.startsAt), instant(given.endsAt)]
  if (endsAt < startsAt) {
    throw new ExplainedError(`The meeting would end at ${given.endsAt}, before it starts.`)
  }
  return { startsAt, endsAt }
}

/** A time without an offset is in the user's own time zone. */
function instant(time: string): string {
  const date = new Date(time)
  if (Number.isNaN(date.getTime())) {
    throw new ExplainedError(`“${time}” is no time. Write one such as 2026-03-04T09:00.`)
  }
  return date.toISOString()
}

export const getArmedJoin = (id: string): ArmedJoin | null => joins.get(id)

/** The joins for an event of the calendar, whatever has become of them. */
export const findArmedByEvent = (eventId: string): ArmedJoin[] => joins.where({ eventId })

/** The latest start first. */
export const listArmedJoins = (status: ArmedJoin['status']): ArmedJoin[] =>
  joins.where({ status }, 'ORDER BY starts_at DESC')

export function updateArmedJoinStatus(id: string, status: ArmedJoin['status']): void {
  joins.update(id, { status })
}
