import type { JoinCard } from '../../../contract/index.ts'
import { push } from '../../frame/messages/index.ts'
import { showNotification } from '../../frame/notifications/index.ts'
import { clipLine, localMinute } from '../../frame/text/index.ts'
import { getMainWindow, openAddress } from '../../frame/window/index.ts'
import {
  type ArmedJoin,
  getArmedJoin,
  listArmedJoins,
  meetingStart,
  updateArmedJoinStatus,
} from './armedJoins.ts'
import { classifyUrl } from './calendar/links.ts'
import { callWindowIn, scanWindows } from './call/index.ts'

/** The user may open the call before it begins. From this long before the start, they are then offered to record it. */
const JOIN_CARD_EARLY_MS = 120_000

/** So long a reminder is there at least: some events have no length. */
const LEAST_MS = 15 * 60_000

/** After so long, a meeting no longer begins. */
const LATE_MS = 120_000

/** The offers that the chat shows, or will show as soon as it is open. */
const cards = new Map<string, JoinCard>()

/** Offers the armed meetings that have begun, and forgets those that are over. Records nothing. */
export async function checkJoins(): Promise<void> {
  try {
    const now = Date.now()
    for (const { id, startsAt, endsAt } of listArmedJoins('armed')) {
      if (now <= Math.max(Date.parse(endsAt), Date.parse(startsAt) + LEAST_MS)) continue
      updateArmedJoinStatus(id, 'expired')
      console.log(`[Meeting] armed join ${id} expired unclaimed — nothing was recorded`)
    }
    const isEarly = ({ appId, startsAt }: ArmedJoin) =>
      appId === 'meet' && now < Date.parse(startsAt) && now >= Date.parse(startsAt) - JOIN_CARD_EARLY_MS
    const windows = listArmedJoins('armed').some(isEarly) ? await scanWindows() : null
    // Listing the windows takes time, in which meetings may have been added or settled.
    const due = listArmedJoins('armed').filter(
      join =>
        now >= Date.parse(join.startsAt) ||
        // Once offered, it stays: another tab may only be in front for a moment.
        (isEarly(join) && (cards.has(join.id) || callWindowIn(windows ?? [], 'meet', join.title))),
    )
    tell(due.map(cardOf))
  } catch (error) {
    console.error('[Meeting] join scheduler tick failed:', error)
  }
}

const cardOf = (join: ArmedJoin): JoinCard => ({
  joinId: join.id,
  title: join.title,
  ...meetingStart(join),
  mode: join.mode,
  appId: join.appId,
  canOpen: classifyUrl(join.meetingUrl ?? '') !== undefined,
})

/** Anybody can have written the invitation, so only what is known to be a call is opened. */
export function openCall(joinId: string): void {
  const { meetingUrl = '' } = getArmedJoin(joinId) ?? {}
  if (classifyUrl(meetingUrl)) openAddress(meetingUrl)
}

/** Tells the chat which offers are new, and which are gone. */
function tell(due: readonly JoinCard[]): void {
  for (const joinId of cards.keys()) {
    if (due.some(card => card.joinId === joinId)) continue
    cards.delete(joinId)
    push(getMainWindow(), 'meeting:joinGone', joinId)
  }
  for (const card of due) {
    if (JSON.stringify(cards.get(card.joinId)) === JSON.stringify(card)) continue
    const isNew = !cards.has(card.joinId)
    cards.set(card.joinId, card)
    push(getMainWindow(), 'meeting:joinCard', card)
    // By then the user is in the call's own application, and the chat lies behind that.
    if (isNew) {
      const start = new Date(card.startsAt)
      const inMs = start.getTime() - Date.now()
      const [day, time] = localMinute(start).split(' ')
      // The computer may have been asleep, or DuvevOV closed.
      const begins = inMs < -LATE_MS ? 'has begun' : `begins${inMs > 0 ? ` at ${time}` : ''}`
      const isToday = localMinute(new Date()).startsWith(`${day} `)
      const byCalendar = `is ${isToday ? '' : `on ${day} `}at ${time} by your calendar`
      showNotification({
        title: `“${clipLine(card.title, 80)}” ${card.isByCalendar ? byCalendar : begins}`,
        body: 'Open DuvevOV to have it recorded.',
      })
    }
  }
}

/** Sends all offers to a chat that has just been opened. */
export function showJoinCards(): void {
  for (const card of cards.values()) push(getMainWindow(), 'meeting:joinCard', card)
}
