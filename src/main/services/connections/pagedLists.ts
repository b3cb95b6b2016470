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
/**
 * The same for the long addresses in them. Models count one like three times as many words, and not all could hold a list in which
 * each mail has several.
 */
const [MOST_LINKED, LEAST_LINKED] = [6000, 700]

/** Entries of which each one can be read: a few long mails would leave no room for the others. Also whether texts were cut. */
function withShortTexts<T>(entries: readonly T[]): readonly [readonly T[], boolean] {
  const most = Math.max(LEAST_TEXT, Math.floor(LONGEST_LIST / entries.length))
  let isCut = false
  let spare = MOST_LINKED
  const short = JSON.parse(JSON.stringify(entries), (_, value) => {
    if (typeof value !== 'string' || value.length <= most) return value
    const links = value.match(LONG_LINK) ?? []
    const readable = withoutFiller(value.replace(LONG_LINK, PLACE))
    const first = readable.length > most ? withoutHalfLink(firstPart(readable, most), readable) : readable
    const room = links.length > MOST_LINKS ? 0 : Math.min(most, Math.max(spare, LEAST_LINKED))
    const told = withLinks(first, links, room)
    spare -= told.length - first.length
    if (first === readable) return told
    isCut = true
    const more = (readable.length - first.length).toLocaleString('en')
    return `${told} [… and ${more} more characters. Read this one alone to see them.]`
  })
  return [short, isCut]
}

/** Holds the place of a long address. No text has this character. */
const PLACE = '\ufdd0'

/**
 * Puts long addresses back into their places, as far as there is room for them. It is a room of their own: a few at the
 * top of a mail would leave none for its words.
 */
function withLinks(text: string, links: readonly string[], room: number): string {
  let [index, left, end] = [0, room, '']
  const told = text.replaceAll(PLACE, () => {
    const link = links[index++] ?? ''
    if (link.length > left) {
      end = ` ${HIDDEN_LINKS}`
      return '[…]'
    }
    left -= link.length
    return link
  })
  return told + end
}

/** A beginning that breaks off within an address ends before it: half of one leads nowhere, or elsewhere. */
const withoutHalfLink = (first: string, { [first.length]: next = '' }: string): string =>
  /\s/.test(next) ? first : first.replace(/\bhttps?:\/\/[!#-;=?-Z\\^-~]*$/i, '')

/**
 * Such an address mostly tells its sender who has pressed it. That there was one stays, since it can lead to a call. In Japanese,
 * the next sentence follows it without a blank.
 */
const LONG_LINK = /[<[(]?\bhttps?:\/\/[!#-;=?-Z\\^-~]{93,}[>\]]?/gi
/** Newsletters have more of them. A few lead to shared files and calls, and are what people look for. */
const MOST_LINKS = 8
const HIDDEN_LINKS = '[Each “[…]” is a long address. Read this one alone to see them.]'
/** Newsletters fill the line below their subject with these. A single one belongs to its word, such as in Persian. */
const INVISIBLE = /(?:(?:\u034f|[\u00ad\u061c\u180e\u200b-\u200f\u2060-\u2064\u3164\ufeff])[^\S\ufeff]*){2,}/g

/** A text without what nobody reads in it. Of some newsletters, hardly anything else would be left in a list. */
const withoutFiller = (text: string): string =>
  text
    .replace(INVISIBLE, row => /\s/.exec(row)?.[0] ?? row.charAt(0))
    .replace(/\s{3,}/g, blanks => {
      const breaks = blanks.split('\n').length - 1
      return breaks > 0 ? '\n'.repeat(Math.min(breaks, 2)) : blanks.length > 20 ? ' ' : blanks
    })

const firstOf = (count: number) =>
  count === 1 ? 'This is only the first one.' : `These are only the first ${count}.`

/**
 * A list as models and users read it. If something is missing that is said first, so that it isn't lost when the text
 * is shortened.
 */
export function toldAs<T>(name: string, { entries, hasMore }: Listed<T>): Readonly<Record<string, unknown>> {
  const [short, isCut] = withShortTexts(entries)
  const missing = [
    hasMore && `${firstOf(entries.length)} There are more.`,
    isCut && 'Of long texts, only the beginning was read.',
  ].filter(Boolean)
  return { ...(missing.length > 0 && { incomplete: missing.join(' ') }), [name]: short }
}
