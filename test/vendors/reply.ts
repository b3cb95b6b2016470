import type { Model } from './models.ts'

export interface Call {
  readonly name: string
  readonly input: unknown
}

/** What a fake vendor does with one request for text. */
export interface Reply {
  /** A text is sent word by word; of a list, each entry is one chunk. */
  readonly text?: string | readonly string[]
  /** Where the vendor's interface has it. */
  readonly thinking?: string
  /** Of the input, the vendor may have `cached` tokens from earlier requests. One of them counts these apart. */
  readonly usage?: { readonly input: number; readonly output: number; readonly cached?: number }
  /** The tool that the model takes. */
  readonly tool?: Call
  /** All that it does in one turn of a task on the screen. */
  readonly acts?: readonly Call[]
  /** Refuses with this status, and `text` as the reason. */
  readonly status?: number
  /**
   * What comes after the text in place of a proper end: the answer just ends, the connection breaks, or nothing more is
   * sent. Without a text, "silence" holds back the answer's head too.
   */
  readonly ending?: 'end' | 'break' | 'silence'
  /** The answer ends early, and says so: it has grown as long as it may, is refused, or its context is full. */
  readonly cutOff?: true | 'refused' | 'full'
  /** The vendor has searched the web for it, or pauses to be asked to go on. Where the vendor has such a search. */
  readonly search?: 'done' | 'paused'
  /** The answer begins once this has come, however long the page has taken. */
  readonly until?: Promise<unknown>
  /** Chunks a second; as fast as can be when absent. */
  readonly rate?: number
  /** Sends the answer in pieces of so many bytes, wherever that cuts it. */
  readonly cut?: number
}

export function chunksOf({ text = '' }: Reply): readonly string[] {
  return typeof text === 'string' ? (text.match(/\s*\S+\s*$|\s*\S+|\s+/g) ?? []) : text
}

/** A vendor's own word for how the reply ends. */
export const endOf = (
  { cutOff }: Reply,
  words: Readonly<Record<'whole' | 'length' | 'refused' | 'full', string>>,
): string => words[cutOff === true ? 'length' : (cutOff ?? 'whole')]

/** Thoughts count against the limit, a word for a token. What is left is for the answer. */
export function withinLimit(reply: Reply, limit = Number.POSITIVE_INFINITY): Reply {
  const left = limit - chunksOf({ text: reply.thinking }).length
  const text = chunksOf(reply)
  if (!reply.thinking || left >= Math.max(text.length, 1)) return reply
  return { ...reply, text: text.slice(0, Math.max(left, 0)), tool: undefined, cutOff: true }
}

export const textOf = (reply: Reply): string => chunksOf(reply).join('')

/** How an interface puts a reply on the wire. */
export interface Wire {
  readonly type: string
  /** What comes before the text, its chunks, and what says that it is complete. */
  stream(reply: Reply, model: string): readonly [before: string[], text: string[], after: string[]]
  /** The answer to a request that wants it in one piece. */
  whole(reply: Reply, model: string): unknown
  models(models: readonly Model[]): unknown
}
