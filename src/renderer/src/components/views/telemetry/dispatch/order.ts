import { createValue } from '../../../../lib/value.ts'
import type { MediaKind } from '../../../task/startMedia.ts'

export type OutputType = 'text' | MediaKind

/** The content of the dispatch bar. The application decides about everything that is empty. */
export interface Order {
  readonly text: string
  readonly outputType: OutputType
  readonly agentId: string
  readonly providerId: string
  readonly model: string
}

/** The user's own request and, until it is sent, what the chief has put over it. */
export interface Bar {
  readonly own: Order
  readonly chiefs: Partial<Order>
  /** What the chief has chosen since the last request was sent. */
  readonly recent: Partial<Order>
}

const NO_ORDER: Order = { text: '', outputType: 'text', agentId: '', providerId: '', model: '' }
export const EMPTY: Bar = { own: NO_ORDER, chiefs: {}, recent: {} }

/** The content of the bar. The user's part is kept while another view is shown. */
export const bar = createValue(EMPTY)

/** Keeps the user's unfinished request for the next start, as a text: older versions show nothing with anything else. */
export const begunRequest = {
  name: 'begun:request',
  now: () => bar.get().own.text || null,
  /** One version has kept all of the order there. */
  resume: (begun: Order | string) =>
    bar.set({ ...bar.get(), own: typeof begun === 'string' ? { ...bar.get().own, text: begun } : begun }),
  follow: bar.follow,
}

/** Keeps all that was chosen for it, too: it may be confidential. */
export const begunChoices = {
  name: 'begun:choices',
  now() {
    const { own } = bar.get()
    const isChosen = JSON.stringify({ ...own, text: '' }) !== JSON.stringify(NO_ORDER)
    return own.text && isChosen ? own : null
  },
  /** An older version may have put another request in its place. */
  resume: (own: Order) => own.text === bar.get().own.text && bar.set({ ...bar.get(), own }),
  follow: bar.follow,
}

/** The content that is shown. The user's choices don't count for a request of the chief, nor the other way round. */
export const shownIn = ({ own, chiefs }: Bar): Order =>
  chiefs.text === undefined ? { ...own, ...chiefs } : { ...NO_ORDER, ...chiefs }

/** When the user changes something that the chief has put there, all of it becomes theirs. */
export const changedByUser = (now: Bar, part: Partial<Order>): Bar => ({
  ...EMPTY,
  own: { ...shownIn(now), ...part },
})

export function changedByChief(now: Bar, part: Partial<Order>): Bar {
  // It gives back what the user had begun below its own request.
  if (part.text && now.chiefs.text !== undefined && part.text === now.own.text)
    return { ...EMPTY, own: now.own }
  const recent = { ...now.recent, ...part }
  return { ...now, recent, chiefs: part.text === undefined ? { ...now.chiefs, ...part } : recent }
}

/**
 * The bar while a request is being sent. Media cost money, so the next request is for text again unless the user
 * chooses otherwise. Their provider isn't kept either, since it wasn't chosen for text.
 */
export const whileSending = (now: Bar): Bar =>
  now.chiefs.text === undefined && now.own.outputType !== 'text'
    ? { ...now, own: { ...now.own, outputType: 'text', providerId: '' } }
    : now

/**
 * The bar after a request was sent. `sent` is its content before that, and `during` while it was being sent. If the
 * user has changed something meanwhile, that is kept.
 */
export function afterSending(now: Bar, sent: Bar, during: Bar, isAccepted: boolean): Bar {
  const isChiefs = now.chiefs.text !== undefined
  if (!isAccepted) {
    const isOverBegun = isChiefs && now.chiefs.text === sent.chiefs.text && now.own.text !== ''
    return isOverBegun ? { ...EMPTY, own: now.own } : { ...(now === during ? sent : now), recent: {} }
  }
  const { text } = shownIn(sent)
  // What the user has sent can be below a request of the chief by now.
  const isSent = now.own.text === text && (!isChiefs || sent.chiefs.text === undefined)
  const own = isSent ? { ...now.own, text: '' } : now.own
  return isChiefs && shownIn(now).text !== text ? { ...now, own, recent: {} } : { ...EMPTY, own }
}
