import { domainToUnicode } from 'node:url'
import { getDomain, parse } from 'tldts'
import { lettersOf } from '../../frame/text/index.ts'
import { withScheme } from '../browser/index.ts'

const QUOTES = '\\s<>"“”«»`'
const WRITTEN = new RegExp(
  `https?://[^${QUOTES}]+|(?<![\\p{L}\\p{M}\\p{N}@._/-])(?:[\\p{L}\\p{M}\\p{N}-]+\\.)+[\\p{N}-]*\\p{L}[\\p{L}\\p{M}\\p{N}-]+(?:[:/?#][^${QUOTES}]*)?`,
  'giu',
)
const LONGEST = 2000

/** Every address and site that a text names, each once, in the form in which they are compared. */
export const addressesIn = (text: string): string[] => [
  ...new Set([...text.matchAll(WRITTEN)].flatMap(waysToRead)),
]

/**
 * The ways in which a written address can be read. Signs at its end may belong to the sentence, and some scripts need
 * no blank after it. “4711.ev” is none in “4711.evé.de”.
 */
function waysToRead([written]: RegExpMatchArray): string[] {
  const signs = /[\p{P}\p{S}]{0,4}$/u.exec(written)?.[0].length ?? 0
  const shorter = Array.from({ length: signs + 1 }, (_, cut) => written.slice(0, written.length - cut))
  return [...shorter, ...(written.match(/(?<![!-~])[!-~]{4,}(?<!\.)(?![!-~\p{sc=Latn}])/gu) ?? [])].flatMap(
    way => {
      const address = comparable(way)
      return address && address.length <= LONGEST ? address : []
    },
  )
}

/** From how many addresses the chief may choose. This is as many as a search finds. */
const MOST_TO_CHOOSE = 8

/**
 * As `addressesIn`, for texts of strangers. If these have many addresses, the chief's choice among them could tell
 * their sites something, so only the sites are kept. Several sites can belong to the same person, but hardly as many as
 * would be needed for that.
 */
export function addressesByStrangers(text: string): string[] {
  const bySite = [...Map.groupBy(addressesIn(text), siteOf)]
  const isMany = choicesAmong(bySite) > MOST_TO_CHOOSE
  return bySite.flatMap(([site, addresses]) => (isMany && differentOf(addresses) > 1 ? site : addresses))
}

const choicesAmong = (bySite: readonly (readonly [site: string, addresses: readonly string[]])[]): number =>
  bySite
    .map(([, addresses]) => differentOf(addresses))
    .filter(count => count > 1)
    .reduce((sum, count) => sum + count, 0)

/** The lines that can be added to a text without giving the chief too many addresses to choose from. */
export function linesWithinChoice(text: string, lines: readonly string[]): string[] {
  const kept: string[] = []
  let named = addressesIn(text)
  for (const line of lines) {
    const all = [...new Set([...named, ...addressesIn(line)])]
    if (kept.length === MOST_TO_CHOOSE || choicesAmong([...Map.groupBy(all, siteOf)]) > MOST_TO_CHOOSE)
      continue
    named = all
    kept.push(line)
  }
  return kept
}

/**
 * How many addresses are really different. The same one can be read in several ways, which differ in their last signs.
 */
const differentOf = (addresses: readonly string[]): number =>
  new Set(addresses.map(address => address.replace(/[\p{P}\p{S}]+$/u, ''))).size

/** An address without what makes no difference: "https://www.a.example/b/" becomes "a.example/b". */
const comparable = (written: string): string | undefined =>
  URL.parse(withScheme(written))
    ?.href.replace(/^https?:\/\/(?:www\.)?([^/?#]*?)\.?(?=[/?#:]|$)/, '$1')
    .replace(/\/$/, '')

/**
 * The part of a host that somebody has registered, with all that lies below it. Pages under "github.io" and the like are
 * one site: whoever wants many names there has them for nothing, and could have one visited that tells something.
 */
function siteOf(address: string): string {
  const host = URL.parse(`http://${address}`)?.hostname ?? address
  return getDomain(host, { extractHostname: false, validateHostname: false, detectIp: false }) ?? host
}

/**
 * Whether the user's own words have the address of this page's site. The name of a site alone can mean anything: "What's the
 * weather like?" Whoever names a host of many people's pages has named none of these.
 */
export function userNamedHost(userText: string, url: string): boolean {
  const domainOf = (address: string) => getDomain(address, { allowPrivateDomains: true })
  const domain = domainOf(url)
  return domain !== null && addressesIn(userText).some(address => domainOf(address) === domain)
}

/** Whether an address is a site's front page. A visit there tells the site nothing else. */
const isFrontPage = (address: string) => address === siteOf(address)

export interface Known {
  readonly fromUser: readonly string[]
  readonly now: readonly string[]
  readonly before: readonly string[]
  readonly shown?: readonly string[]
}

/**
 * The addresses that may have been made to carry something away: neither the user nor a text has named them. Where
 * nothing was read in this turn, only the sites are watched that earlier texts came from or speak of, and those that our
 * own windows have named: a note can hold what a page once said.
 */
export function strayAddresses(
  urls: readonly string[],
  { fromUser, now, before, shown = [] }: Known,
): string[] {
  const earlier = before.join('\n')
  const fromBefore = [...before, ...shown].flatMap(addressesByStrangers)
  const byUser = fromUser.flatMap(addressesIn)
  const named = [...byUser, ...now.flatMap(addressesByStrangers), ...fromBefore]
  const sites = new Set(fromBefore.map(siteOf))
  const letters = lettersOf(earlier)
  /** Whether the texts name a site. Its name can be split into pieces, which the chief could put together. */
  const isSpokenOf = (site: string) => {
    const [name = '', ...ending] = domainToUnicode(site).split('.').map(lettersOf)
    const isShort = name.length < SHORTEST_NAME && /^[a-z0-9]*$/.test(name)
    const isWritten = isShort ? isSpelt(earlier, [name, ...ending]) : letters.includes(name)
    return sites.has(site) || (earlier !== '' && !isPublic(site)) || isWritten
  }
  return urls.filter(url => {
    const address = comparable(url.trim())
    if (!address || isFrontPage(address)) return false
    const known = isPublic(siteOf(address)) ? named : byUser
    if (known.some(each => isPartOf(address, each))) return false
    return now.length > 0 || isSpokenOf(siteOf(address))
  })
}

/** Whether a text names an address that may have been made to carry something away. */
export function hasStrayAddress(text: string, known: Known): boolean {
  // “report.pdf” leads nowhere, but “notes.zip” can be a site.
  const written = [...text.matchAll(WRITTEN)]
    .filter(found => waysToRead(found).length > 0 || /[:/]/.test(found[0]) || parse(found[0]).isIcann)
    .map(waysToRead)
  const stray = written.length > 0 ? strayAddresses(written.flat(), known) : []
  return written.some(ways => ways.every(way => stray.includes(way)))
}

/** How many pages of a site the chief may open by its own choice in a turn. */
const MOST_CHOSEN = 3

/**
 * The site of each page that the chief has chosen itself. Their order says more than any one of them: it could spell a
 * number out.
 */
export function sitesChosen(urls: readonly string[], fromUser: readonly string[]): string[] {
  const byUser = fromUser.flatMap(addressesIn)
  return urls.flatMap(url => {
    const address = comparable(url.trim())
    const isOwnChoice = address && !isFrontPage(address) && !byUser.some(each => isPartOf(address, each))
    return isOwnChoice ? siteOf(address) : []
  })
}

export const isSpellable = (sites: readonly string[]): boolean =>
  [...Map.groupBy(sites, site => site).values()].some(({ length }) => length > MOST_CHOSEN)

/** Whether an address leads into the user's own network. */
export const leadsInside = (urls: readonly string[]): boolean =>
  urls.some(url => {
    const address = comparable(url.trim())
    return address !== undefined && !isPublic(siteOf(address))
  })

/**
 * Whether a site is on the public web. A router or a program on this computer might do at once what an address says.
 */
const isPublic = (site: string) =>
  /\.[^.\d][^.]*$/.test(site) && !/\.(?:local|lan|home|internal|localdomain|arpa)$|^fritz\.box$/.test(site)

const SHORTEST_NAME = 5

/**
 * Whether a text has the parts of a name one after the other, as in "bit dot ly". A short name alone is a part of many
 * words.
 */
const isSpelt = (text: string, parts: readonly string[]): boolean =>
  new RegExp(
    `(?<![\\p{L}\\p{N}])${parts.join('[^\\p{L}\\p{N}]+(?:\\p{L}+[^\\p{L}\\p{N}]+)?')}(?![\\p{L}\\p{N}])`,
    'iu',
  ).test(text)

/**
 * Whether an address is a known one, perhaps without its query, or only its site. A path that is cut anywhere else
 * could itself tell something.
 */
function isPartOf(address: string, known: string): boolean {
  if (!known.startsWith(address)) return false
  const rest = known.slice(address.length)
  return rest === '' || /^[?#]/.test(rest) || (rest.startsWith('/') && !/[/?#]/.test(address))
}
