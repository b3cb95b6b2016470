import type { Model } from './models.ts'

export interface Call {
  readonly name: string
  readonly input: unknown
}

/** How a fake vendor answers a request for text. */
export interface Reply {
  /** The answer's text. A single text is sent word by word, and each entry of a list at once. */
  readonly text?: string | readonly string[]
  /** The model's thoughts, if the vendor's interface has them. */
  readonly thinking?: string
  /**
   * The number of tokens. `cached` is the part of the input that the vendor has kept from earlier requests. One vendor
   * counts these separately.
   */
  readonly usage?: { readonly input: number; readonly output: number; readonly cached?: number }
  /** The tool that the model calls. If the request offers none, the vendor does what it does with such a call. */
  readonly tool?: Call
  /** Everything that the model does in one turn of a task on the screen. */
  readonly acts?: readonly Call[]
  /** Refuses with this status. `text` is then the reason. */
  readonly status?: number
  /**
   * What happens after the text if the answer isn't completed: it ends, the connection breaks, nothing more is sent, or a
   * server of the user's own says that it can't read what its model has written. If "silence" comes without a text, not even
   * the headers are sent.
   */
  readonly ending?: 'end' | 'break' | 'silence' | 'unreadable'
  /**
   * The answer ends early and says why: it has reached its longest length, the model has refused, or its context is
   * full.
   */
  readonly cutOff?: true | 'refused' | 'full'
  /** The vendor's own word for how it ended, if none of these. Only for chat completions. */
  readonly finish?: string
  /**
   * Whether the vendor has searched the web for the answer, or has paused and wants to be asked again. Only for vendors
   * with a search.
   */
  readonly search?: 'done' | 'paused'
  /** The answer begins when this has resolved. */
  readonly until?: Promise<unknown>
  /** How many pieces of text are sent each second. If absent, as many as possible. */
  readonly rate?: number
  /** Cuts the answer into packets of this many bytes, even inside a sign. */
  readonly cut?: number
}

export function chunksOf({ text = '' }: Reply): readonly string[] {
  return typeof text === 'string' ? (text.match(/\s*\S+\s*$|\s*\S+|\s+/g) ?? []) : text
}

/** The vendor's word for how a reply has ended. */
export const endOf = (
  { cutOff }: Reply,
  words: Readonly<Record<'whole' | 'length' | 'refused' | 'full', string>>,
): string => words[cutOff === true ? 'length' : (cutOff ?? 'whole')]

/** Shortens a reply to the limit. Thoughts count too, with one token for each word, and the answer gets the rest. */
export function withinLimit(reply: Reply, limit = Number.POSITIVE_INFINITY): Reply {
  const left = limit - chunksOf({ text: reply.thinking }).length
  const text = chunksOf(reply)
  if (!reply.thinking || left >= Math.max(text.length, 1)) return reply
  return { ...reply, text: text.slice(0, Math.max(left, 0)), tool: undefined, cutOff: true }
}

export const textOf = (reply: Reply): string => chunksOf(reply).join('')

/** The format in which a vendor's interface sends replies. */
export interface Wire {
  readonly type: string
  /** The messages before the text, those with the text, and those that complete the answer. */
  stream(reply: Reply, model: string): readonly [before: string[], text: string[], after: string[]]
  /** The answer to a request that isn't streamed. */
  whole(reply: Reply, model: string): unknown
  models(models: readonly Model[]): unknown
}
