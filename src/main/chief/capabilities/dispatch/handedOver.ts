import { broadcastToRenderer } from '../../../frame/messages/index.ts'
import { db, getAppPref, setAppPref, writeWhenRoom } from '../../../frame/storage/index.ts'
import {
  countChiefMessages,
  eventMessage,
  insertChiefMessage,
  listChiefMessages,
  wasDeleted,
} from '../../../records/conversations/index.ts'
import { recordUnbegun } from '../actionLog.ts'

/** Something that the chief has started, and that is still being prepared. Its conversation says that it has started. */
interface HandedOver {
  readonly sessionId: string
  readonly chiefAgentId: string
  readonly what: string
  /** The agents whose work it quotes. */
  readonly workOf?: string | undefined
  /** The agent who was to get it. */
  readonly given?: string | undefined
}

/** Preference with all of it, for the next start. */
const HANDED_OVER = 'handed_over'

const open = new Set<HandedOver>()

const keep = () =>
  writeWhenRoom('what was handed over', () => setAppPref(HANDED_OVER, JSON.stringify([...open])))

/** Notes it until the returned function is called: without a reason if it has begun, or else with why it couldn't. */
export function noteHandedOver(thing: HandedOver): (whyUnbegun?: string) => void {
  open.add(thing)
  keep()
  return whyUnbegun => {
    if (whyUnbegun) tellUnbegun(thing, whyUnbegun)
    open.delete(thing)
    keep()
  }
}

const CLOSED = 'DuvevOV was closed while it was being prepared. Ask for it again.'

/** The start-up step for what was still being prepared when the application ended. */
export const tellLostHandovers = (): void =>
  db.transaction(() => {
    const lost: HandedOver[] = JSON.parse(getAppPref(HANDED_OVER) ?? '[]')
    for (const thing of lost) tellUnbegun(thing, CLOSED, countChiefMessages(thing.sessionId) > 0)
    if (lost.length > 0) setAppPref(HANDED_OVER, '[]')
  })

function tellUnbegun(
  { sessionId, chiefAgentId, what, workOf, given }: HandedOver,
  reason: string,
  hasConversation = !wasDeleted(sessionId),
): void {
  // What an agent was to be given is its work, too.
  recordUnbegun(chiefAgentId, what, [workOf, given].filter(Boolean).join(' '))
  if (!hasConversation) return
  const { content, event } = eventMessage({ type: 'unbegun', what, reason })
  insertChiefMessage(sessionId, 'assistant', content, { event, workOf })
  broadcastToRenderer('chief:stored', { sessionId, told: listChiefMessages(sessionId, 1)[0] })
}
