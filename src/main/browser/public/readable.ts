import { firstPart } from '../../text/index.ts'

/**
 * A page's title and what it says, without its scripts and menus. A text of `enough` characters may end there.
 * Nothing in a page is looked at over and over: some are built to keep their readers busy.
 */
export function extractReadable(html: string, enough = Infinity): { title?: string; text: string } {
  const title = contentOf(html, 'title')
  const body = without(withoutUnseen(html), ASIDES)
  return {
    ...(title !== undefined && { title: decodeEntities(title).replace(/\s+/g, ' ').trim() }),
    text: textIn(storyOf(body), enough),
  }
}

/** Each from where it opens to the first end after it. */
const partsOf = (...ends: (readonly [begin: string, end: string])[]) =>
  ends.map(([begin, end]) => ({
    begin: new RegExp(begin, 'i'),
    toLastEnd: new RegExp(`^[\\s\\S]*${end}`, 'i'),
    whole: new RegExp(`${begin}[\\s\\S]*?${end}`, 'gi'),
  }))
const element = (name: string) => [`<${name}(?=[\\s/>])`, `</${name}>`] as const

const UNSEEN = partsOf(...['script', 'style', 'noscript', 'svg'].map(element), ['<!--', '-->'])
/** What nobody reads a page for. */
const ASIDES = partsOf(...['nav', 'footer', 'aside', 'select', 'datalist'].map(element))

/** A page without what its readers never see. */
export const withoutUnseen = (html: string): string => without(html, UNSEEN)

function without(html: string, parts: typeof ASIDES): string {
  let left = html
  for (const { begin, toLastEnd, whole } of parts) {
    if (!begin.test(left)) continue
    // Behind the last end, each beginning would be followed to the end of the page.
    const ended = toLastEnd.exec(left)?.[0] ?? ''
    left = ended.replace(whole, ' ') + left.slice(ended.length)
  }
  return left
}

/** A front page has an article for each of its stories; beside a product there are only some on others. */
function storyOf(body: string): string {
  const main = contentOf(body, 'main')
  const articles = contentOf(body, 'article', true)
  if (main === undefined || articles === undefined) return articles ?? main ?? body
  return articles.length < main.length / 2 ? main : articles
}

/** What stands in the first element of this name, or from there to the end of the last one. */
function contentOf(html: string, name: string, toLast = false): string | undefined {
  const begin = new RegExp(`<${name}(?=[\\s/>])`, 'i').exec(html)
  const start = begin ? html.indexOf('>', begin.index) + 1 : 0
  if (start === 0) return undefined
  const ends = new RegExp(`</${name}>`, 'gi')
  ends.lastIndex = start
  let end = ends.exec(html)?.index
  for (let next = end; toLast && next !== undefined; next = ends.exec(html)?.index) end = next
  return end === undefined ? undefined : html.slice(start, end)
}

const PIECE = 2 ** 13
/** A character can be written in so many. */
const LONGEST_ENTITY = 10

/** The lines between the tags, found piece by piece until there is enough, though half of it were blanks. */
function textIn(html: string, enough: number): string {
  let text = ''
  let written = 0
  const lastTag = html.lastIndexOf('>')
  const isEnough = () => text.length > 2 * enough || written > 2 * enough * LONGEST_ENTITY
  for (let from = 0, to = 0; from < html.length && !isEnough(); from = to) {
    to = from + PIECE
    if (to < lastTag) to = html.indexOf('>', to) + 1
    const piece = withoutTags(html.slice(from, to))
    text += decodeEntities(piece)
    written += piece.length
  }
  const lines = text.replace(/[ \t\u00a0]+/g, ' ').split('\n')
  return lines
    .map(line => line.trim())
    .filter(Boolean)
    .join('\n')
}

const TAGS = /(?:<[a-z/!?][^>]*>\s*){1,100}/gi
const LINE_END = /<(?:\/(?:p|div|h[1-6]|li|tr|section|article|header|br)|br\s*\/?>)/i

export function withoutTags(html: string): string {
  // Behind the last end of a tag, each "<" would be followed to the end of the piece.
  const end = html.lastIndexOf('>') + 1
  const text = html.slice(0, end).replace(TAGS, tags => (LINE_END.test(tags) ? '\n' : ' ')) + html.slice(end)
  return text.replace(/\s{2,}/g, blank => (blank.includes('\n') ? '\n' : ' '))
}

const ENTITIES: readonly (readonly [RegExp, string])[] = [
  [/&nbsp;/gi, ' '],
  [/&amp;/gi, '&'],
  [/&lt;/gi, '<'],
  [/&gt;/gi, '>'],
  [/&quot;/gi, '"'],
  [/&#39;|&apos;/gi, "'"],
]

export function decodeEntities(text: string): string {
  const named = ENTITIES.reduce((decoded, [entity, character]) => decoded.replace(entity, character), text)
  return named.replace(/&#(\d+);/g, (_entity, digits) => {
    const point = Number(digits)
    return point <= 0x10ffff ? String.fromCodePoint(point) : ''
  })
}

/** Runs of white space end at their last line feed; what follows it stays. */
export const plainText = (body: string): string =>
  body.replace(/\s+/g, blank => (blank.includes('\n') ? blank.slice(blank.lastIndexOf('\n')) : blank)).trim()

const SHELL_TEXT_FLOOR = 200
const SHELL_MIN_SCRIPTS = 2

/** Whether a page says so little because its scripts would write the rest. */
export const isJsShell = (html: string, extractedText: string): boolean =>
  extractedText.length < SHELL_TEXT_FLOOR && (html.match(/<script\b/gi)?.length ?? 0) >= SHELL_MIN_SCRIPTS

/** As much of a text as a model is given. */
export const cut = (text: string, length: number): string =>
  text.length > length ? `${firstPart(text, length)}\n…[truncated]` : text
