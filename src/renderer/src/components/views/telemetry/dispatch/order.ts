import { createValue } from '../../../../lib/value.ts'
import type { MediaKind } from '../../../task/startMedia.ts'

export type OutputType = 'text' | MediaKind

/** What the dispatch bar holds. An empty choice is left to the application. */
export interface Order {
  readonly text: string
  readonly outputType: OutputType
  readonly agentId: string
  readonly providerId: string
  readonly model: string
}

/** The user's own order, and over it what the chief has put there until it is sent. */
export interface Bar {
  readonly own: Order
  readonly chiefs: Partial<Order>
  /** What of it the chief has chosen since anything was sent. */
  readonly recent: Partial<Order>
}

const NO_ORDER: Order = { text: '', outputType: 'text', agentId: '', providerId: '', model: '' }
export const EMPTY: Bar = { own: NO_ORDER, chiefs: {}, recent: {} }

/** Outlives a look at another view, as far as it is the user's. */
export const bar = createValue(EMPTY)

/** The user's request, for the next start. */
export const begunRequest = {
  name: 'begun:request',
  now: () => bar.get().own.text || null,
  resume: (text: string) => bar.set({ ...bar.get(), own: { ...bar.get().own, text } }),
  follow: bar.follow,
}

/** The user's choices hold for a request of the chief as little as the chief's hold for the user's next one. */
export const shownIn = ({ own, chiefs }: Bar): Order =>
  chiefs.text === undefined ? { ...own, ...chiefs } : { ...NO_ORDER, ...chiefs }

/** What the user touches is theirs. */
export const changedByUser = (now: Bar, part: Partial<Order>): Bar => ({
  ...EMPTY,
  own: { ...shownIn(now), ...part },
})

export function changedByChief(now: Bar, part: Partial<Order>): Bar {
  const recent = { ...now.recent, ...part }
  return { ...now, recent, chiefs: part.text === undefined ? { ...now.chiefs, ...part } : recent }
}

/**
 * The bar while a request is on its way. Media cost money, so whoever wants more of them says so again. Who makes them
 * wasn't chosen for texts.
 */
export const whileSending = (now: Bar): Bar =>
  now.chiefs.text === undefined && now.own.outputType !== 'text'
    ? { ...now, own: { ...now.own, outputType: 'text', providerId: '' } }
    : now

/** `sent` is the bar as it was before, and `during` that on the way: whoever has gone on since keeps what they chose. */
export function afterSending(now: Bar, sent: Bar, during: Bar, isAccepted: boolean): Bar {
  if (!isAccepted) return { ...(now === during ? sent : now), recent: {} }
  const isChiefs = now.chiefs.text !== undefined
  const wroteOn = shownIn(now).text !== shownIn(sent).text
  if (isChiefs && wroteOn) return { ...now, recent: {} }
  return { ...EMPTY, own: isChiefs || wroteOn ? now.own : { ...now.own, text: '' } }
}
