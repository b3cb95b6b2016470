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

/**
 * A list as models and users read it. If something is missing that is said first, so that it isn't lost when the text
 * is shortened.
 */
export const toldAs = <T>(
  name: string,
  { entries, hasMore }: Listed<T>,
): Readonly<Record<string, unknown>> => ({
  ...(hasMore && { incomplete: `These are only the first ${entries.length}. There are more.` }),
  [name]: entries,
})
