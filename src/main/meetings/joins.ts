import type { JoinCard } from '../../contract/index.ts'
import { listWindows, type WindowInfo } from '../control/index.ts'
import { push } from '../messages/index.ts'
import { getMainWindow } from '../window/index.ts'
import { type ArmedJoin, listArmedJoins, updateArmedJoinStatus } from './armedJoins.ts'

/** Whoever opens the call before it begins is offered the card at once. */
const JOIN_CARD_EARLY_MS = 120_000

/** What the chat shows, or will show once there is one. */
const cards = new Map<string, JoinCard>()

/** Offers the armed meetings that have begun, and forgets those that are over. Records nothing. */
export async function checkJoins(): Promise<void> {
  try {
    const now = Date.now()
    for (const { id, endsAt } of listArmedJoins('armed')) {
      if (now <= Date.parse(endsAt)) continue
      updateArmedJoinStatus(id, 'expired')
      console.log(`[Meeting] armed join ${id} expired unclaimed — nothing was recorded`)
    }
    const isEarly = ({ appId, startsAt }: ArmedJoin) =>
      appId === 'meet' && now < Date.parse(startsAt) && now >= Date.parse(startsAt) - JOIN_CARD_EARLY_MS
    const windows = listArmedJoins('armed').some(isEarly) ? await openWindows() : []
    // Much can have changed while the system listed its windows.
    const due = listArmedJoins('armed').filter(
      join => now >= Date.parse(join.startsAt) || (isEarly(join) && isCallOpen(join, windows)),
    )
    tell(due.map(cardOf))
  } catch (error) {
    console.error('[Meeting] join scheduler tick failed:', error)
  }
}

const cardOf = ({ id: joinId, title, startsAt, mode, appId }: ArmedJoin): JoinCard => ({
  joinId,
  title,
  startsAt,
  mode,
  appId,
})

/** Tells the chat what is new, and what is gone. */
function tell(due: readonly JoinCard[]): void {
  for (const joinId of cards.keys()) {
    if (due.some(card => card.joinId === joinId)) continue
    cards.delete(joinId)
    push(getMainWindow(), 'meeting:joinGone', joinId)
  }
  for (const card of due) {
    if (JSON.stringify(cards.get(card.joinId)) === JSON.stringify(card)) continue
    cards.set(card.joinId, card)
    push(getMainWindow(), 'meeting:joinCard', card)
  }
}

/** For a chat that has just come. */
export function showJoinCards(): void {
  for (const card of cards.values()) push(getMainWindow(), 'meeting:joinCard', card)
}

/** None where the system doesn't tell them: the card then comes on time. */
const openWindows = (): Promise<readonly WindowInfo[]> => listWindows().catch(() => [])

const BROWSERS = /chrom|edge|safari|firefox|arc|brave|opera|vivaldi/i
const MEET_CODE = /\b[a-z]{3}-[a-z]{4}-[a-z]{3}\b/

/** A browser names the call by its code, or by what the event is called. */
const isCallOpen = ({ title: event }: ArmedJoin, windows: readonly WindowInfo[]): boolean =>
  windows.some(
    ({ ownerName, bundleId, title }) =>
      BROWSERS.test(`${ownerName} ${bundleId}`) &&
      (MEET_CODE.test(title) || /\bmeet\b/i.test(title) || title.includes(event)),
  )
