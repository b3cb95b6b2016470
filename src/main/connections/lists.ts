/** A list as far as it was read. */
export interface Listed<T> {
  readonly entries: readonly T[]
  readonly hasMore: boolean
}

interface Page<T> {
  readonly entries: readonly T[]
  /** Where the next one begins, as its service has it. Nothing after the last. */
  readonly next: string | null | undefined
}

/** Reads page after page, until there are so many entries or no more. */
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

/** The same for a model and its user. That something is missing stands first, where nobody shortens it away. */
export const toldAs = <T>(
  name: string,
  { entries, hasMore }: Listed<T>,
): Readonly<Record<string, unknown>> => ({
  ...(hasMore && { incomplete: `These are only the first ${entries.length}. There are more.` }),
  [name]: entries,
})
