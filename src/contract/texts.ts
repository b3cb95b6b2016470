/** A name, a title, a label: what fits on a line. */
export type ShortText = string
/** What a file holds, or what a task has come to. */
export type LongText = string
/** A picture or a recording, written in letters. */
export type MediaText = string

/** How many characters a page may send. A plain `string` holds an ordinary text, such as a letter; ids are short. */
export const LONGEST = {
  ShortText: 500,
  string: 200_000,
  LongText: 2_000_000,
  MediaText: 50_000_000,
} as const
