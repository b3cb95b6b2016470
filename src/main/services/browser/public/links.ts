import { clipLine } from '../../../frame/text/index.ts'
import type { PageLink } from '../types.ts'
import { decodeEntities, withoutTags, withoutUnseen } from './readable.ts'

/** How many links of a page can be opened without asking the user. */
const MOST = 8
/** How many links of a page are looked at. */
const MOST_LOOKED_AT = 300
const LONGEST_ADDRESS = 200
const LONGEST_LABEL = 60
const LONGEST_CONTENT = 2000

const TAGS = /<(\/?)(a|h[1-4])(?=[\s/>])([^>]*)>/gi
/** Marks a link to the next page, whatever its language. */
const NEXT = /\srel\s*=\s*["']?[^"'>]*\bnext\b/i
const HREF = /(?:^|\s)href\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"'>]+))/i

/**
 * Where a page leads: first to the next page of its list, then to what its headings name, such as the stories of a front
 * page, and then by its menu. Which links these are follows from the page alone: a choice by what the user wants would tell
 * the site about them.
 */
export function linksIn(html: string, address: string): PageLink[] {
  const seen = withoutUnseen(html)
  const whole = seen.slice(0, seen.lastIndexOf('>') + 1)
  const found: (PageLink & { readonly rank: number })[] = []
  let heading = ''
  let open: { href: string; from: number; rank: number } | undefined
  for (const { index, 0: tag, 1: slash, 2: name = '', 3: rest = '' } of whole.matchAll(TAGS)) {
    if (found.length === MOST_LOOKED_AT) break
    if (name.toLowerCase() !== 'a') {
      heading = slash ? '' : name
      if (open && heading) open.rank = Math.min(open.rank, 1)
      continue
    }
    if (open) {
      const content = whole.slice(open.from, Math.min(index, open.from + LONGEST_CONTENT))
      const link = linkTo(open.href, withoutTags(content), address)
      if (link) found.push({ ...link, rank: open.rank })
    }
    const attributes = rest.slice(0, LONGEST_CONTENT)
    const [, double, single, bare] = (!slash && HREF.exec(attributes)) || []
    const href = double ?? single ?? bare
    const rank = NEXT.test(attributes) ? 0 : heading ? 1 : 2
    open = href ? { href, from: index + tag.length, rank } : undefined
  }
  const inOrder = found.toSorted((one, other) => one.rank - other.rank)
  const once = [...Map.groupBy(inOrder, ({ url }) => url).values()].flatMap(([first]) => first ?? [])
  return once.slice(0, MOST).map(({ url, label }) => ({ url, label }))
}

/**
 * A link as it is listed. Links that lead nowhere else are left out, and so are those to front pages, whose addresses
 * everybody knows.
 */
function linkTo(href: string, content: string, address: string): PageLink | undefined {
  const label = clipLine(decodeEntities(content), LONGEST_LABEL)
  const url = URL.parse(decodeEntities(href), address)
  if (
    !label ||
    !url ||
    !/^https?:$/.test(url.protocol) ||
    url.username ||
    url.href.length > LONGEST_ADDRESS
  ) {
    return undefined
  }
  url.hash = ''
  const isElsewhere = url.href !== URL.parse(address)?.href && url.pathname + url.search !== '/'
  return isElsewhere ? { label, url: url.href } : undefined
}
