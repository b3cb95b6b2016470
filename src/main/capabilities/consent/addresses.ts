import { asAddress } from '../../browser/index.ts'

const QUOTES = '\\s<>"“”«»`'
const WRITTEN = new RegExp(
  `https?://[^${QUOTES}]+|(?<![\\p{L}\\p{N}@._/-])(?:[\\p{L}\\p{N}-]+\\.)+[\\p{N}-]*\\p{L}[\\p{L}\\p{N}-]+(?:[:/?#][^${QUOTES}]*)?`,
  'giu',
)
const LONGEST = 2000

/** Every address and site that a text names, each once, in the form in which they are compared. */
export const addressesIn = (text: string): string[] => [
  ...new Set([...text.matchAll(WRITTEN)].flatMap(waysToRead)),
]

/** What ends a sentence or a bracket may end the address, and some scripts need no blank behind it. */
function waysToRead([written]: RegExpMatchArray): string[] {
  const signs = /[\p{P}\p{S}]{0,4}$/u.exec(written)?.[0].length ?? 0
  const shorter = Array.from({ length: signs + 1 }, (_, cut) => written.slice(0, written.length - cut))
  return [...shorter, ...(written.match(/[!-~]{4,}/g) ?? [])].flatMap(way => {
    const address = comparable(way)
    return address && address.length <= LONGEST ? address : []
  })
}

/** A search finds no more. */
const MOST_OF_SITE = 8

/**
 * The same for what strangers wrote. Who has many addresses of one site to choose from would tell it something by the
 * choice: of those only the site is left.
 */
export function addressesByStrangers(text: string): string[] {
  const bySite = Map.groupBy(addressesIn(text), siteOf)
  return [...bySite].flatMap(([site, addresses]) => {
    const different = new Set(addresses.map(address => address.replace(/[\p{P}\p{S}]+$/u, '')))
    return different.size > MOST_OF_SITE ? site : addresses
  })
}

/** Without what makes no difference: "https://www.a.example/b/" is "a.example/b". */
const comparable = (written: string): string | undefined =>
  URL.parse(asAddress(written))
    ?.href.replace(/^https?:\/\/(?:www\.)?([^/?#]*?)\.?(?=[/?#:]|$)/, '$1')
    .replace(/\/$/, '')

/** Below these endings, sites have names of three parts. */
const LONG_ENDING =
  /\.(?:(?:co|org|ac|gov|net)\.uk|(?:com|net|org|edu|gov)\.(?:au|br|mx|ar|cn|tw|sg|tr|hk|pl|ua|my)|(?:co|or|ne|ac|go)\.(?:jp|kr|nz|za|in|id|il|th))$/

/** The part of a host that somebody has registered, with all that lies below it. */
function siteOf(address: string): string {
  const host = URL.parse(`http://${address}`)?.hostname ?? address
  return host
    .split('.')
    .slice(LONG_ENDING.test(host) ? -3 : -2)
    .join('.')
}

/** Whoever comes there tells the site nothing else. */
const isFrontPage = (address: string) => address === siteOf(address)

interface Known {
  readonly fromUser: readonly string[]
  readonly now: readonly string[]
  readonly before: readonly string[]
}

/**
 * The addresses that may have been made to carry something away: neither the user nor a text has named them. Where
 * nothing was read in this turn, only the sites are watched that earlier texts came from or speak of.
 */
export function strayAddresses(urls: readonly string[], { fromUser, now, before }: Known): string[] {
  const earlier = before.join('\n')
  const fromBefore = before.flatMap(addressesByStrangers)
  const named = [...fromUser.flatMap(addressesIn), ...now.flatMap(addressesByStrangers), ...fromBefore]
  const sites = new Set(fromBefore.map(siteOf))
  const words = earlier.toLowerCase()
  /** Its name may stand there in pieces, for the chief to put together. */
  const isSpokenOf = (site: string) => {
    const name = site.split('.', 1)[0] ?? ''
    return sites.has(site) || !isPublic(site) || (name.length >= SHORTEST_NAME && words.includes(name))
  }
  return urls.filter(url => {
    const address = comparable(url.trim())
    if (!address || isFrontPage(address) || named.some(known => isPartOf(address, known))) return false
    return now.length > 0 || isSpokenOf(siteOf(address))
  })
}

/** A router or a program on this computer may do at once what an address says. */
const isPublic = (site: string) => /\.[^.\d][^.]*$/.test(site)

const SHORTEST_NAME = 5

/** The same, perhaps without its query, or the site alone. To cut a path where one likes would tell something, too. */
function isPartOf(address: string, known: string): boolean {
  if (!known.startsWith(address)) return false
  const rest = known.slice(address.length)
  return rest === '' || /^[?#]/.test(rest) || (rest.startsWith('/') && !/[/?#]/.test(address))
}
