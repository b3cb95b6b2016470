import { firstPart } from '../../frame/text/index.ts'

/** The part of a list that was read. */
export interface Listed<T> {
  readonly entries: readonly T[]
  readonly hasMore: boolean
}

interface Page<T> {
  readonly entries: readonly T[]
  /** Where the next page begins, in the service's own form; empty after the last page. */
  readonly next: string | null | undefined
}

/** Reads page after page, until there are enough entries or no more pages. */
export async function readPages<T>(
  most: number,
  ask: (from: string | undefined) => Promise<Page<T>>,
): Promise<Listed<T>> {
  const entries: T[] = []
  let next: string | undefined
  do {
    const page = await ask(next)
    entries.push(...page.entries)
    next = page.next || undefined
  } while (next && entries.length < most)
  return { entries: entries.slice(0, most), hasMore: next !== undefined || entries.length > most }
}

/** How many characters of text a list has in all, about, and how many of each of its texts at least. */
const [LONGEST_LIST, LEAST_TEXT] = [30_000, 500]

/** Entries of which each one can be read: a few long mails would leave no room for the others. */
function withShortTexts<T>(entries: readonly T[]): readonly T[] {
  const most = Math.max(LEAST_TEXT, Math.floor(LONGEST_LIST / entries.length))
  return JSON.parse(JSON.stringify(entries), (_, value) => {
    if (typeof value !== 'string' || value.length <= most) return value
    const first = firstPart(value, most)
    const more = (value.length - first.length).toLocaleString('en')
    return `${first} [… and ${more} more characters. Read this one alone to see them.]`
  })
}

const firstOf = (count: number) =>
  count === 1 ? 'This is only the first one.' : `These are only the first ${count}.`

/**
 * A list as models and users read it. If something is missing that is said first, so that it isn't lost when the text
 * is shortened.
 */
export const toldAs = <T>(
  name: string,
  { entries, hasMore }: Listed<T>,
): Readonly<Record<string, unknown>> => ({
  ...(hasMore && { incomplete: `${firstOf(entries.length)} There are more.` }),
  [name]: withShortTexts(entries),
})
