import { firstPart } from '../../../frame/text/index.ts'

export interface Readable {
  readonly title?: string
  readonly text: string
  /** What stands beside that, if it is so much more that the page may be read for it. */
  readonly rest?: string
  /** The beginning of the last footer. Shops have their opening hours there. */
  readonly footer?: string
}

const MOST_FOOTER = 2000
const MUCH_MORE = 2

/**
 * A page's title and text, without its scripts and menus. The text may end after `enough` characters. No part of a page
 * is searched more than once, since some pages are built to keep their readers busy.
 */
export function extractReadable(html: string, enough = Infinity): Readable {
  const title = contentOf(html, 'title')
  const seen = withoutUnseen(html)
  const body = without(seen, ASIDES)
  const [start, end] = storyIn(body)
  const text = textIn(body.slice(start, end), enough)
  const beside = text.length < enough ? textIn(`${body.slice(0, start)} ${body.slice(end)}`, enough) : ''
  const footer = firstPart(textIn(lastFooter(seen), MOST_FOOTER), MOST_FOOTER)
  return {
    ...(title !== undefined && { title: decodeEntities(title).replace(/\s+/g, ' ').trim() }),
    text,
    ...(beside.length > MUCH_MORE * text.length && { rest: beside }),
    ...(footer && { footer }),
  }
}

/** Patterns for parts of a page, each from its beginning to the first end after it. */
const partsOf = (...ends: (readonly [begin: string, end: string])[]) =>
  ends.map(([begin, end]) => ({
    begin: new RegExp(begin, 'i'),
    toLastEnd: new RegExp(`^[\\s\\S]*${end}`, 'i'),
    whole: new RegExp(`${begin}[\\s\\S]*?${end}`, 'gi'),
  }))
const element = (name: string) => [`<${name}(?=[\\s/>])`, `</${name}>`] as const

const UNSEEN = partsOf(...['script', 'style', 'noscript', 'svg'].map(element), ['<!--', '-->'])
/** Parts of a page that nobody reads it for. */
const ASIDES = partsOf(...['nav', 'footer', 'aside', 'select', 'datalist'].map(element))

/** A page without what its readers never see. */
export const withoutUnseen = (html: string): string => without(html, UNSEEN)

function without(html: string, parts: typeof ASIDES): string {
  let left = html
  for (const { begin, toLastEnd, whole } of parts) {
    if (!begin.test(left)) continue
    // Only looks up to the last end. Each beginning after it would be followed through the whole rest of the page.
    const ended = toLastEnd.exec(left)?.[0] ?? ''
    left = ended.replace(whole, ' ') + left.slice(ended.length)
  }
  return left
}

type Place = readonly [start: number, end: number]

/**
 * Where a page has its text. If there are several articles, they are the stories of a front page, or only stand beside
 * the text, such as reviews.
 */
function storyIn(body: string): Place {
  const main = placeOf(body, 'main')
  const articles = placeOf(body, 'article', true)
  if (!main || !articles) return articles ?? main ?? [0, body.length]
  return lengthOf(articles) < lengthOf(main) / 2 ? main : articles
}

const lengthOf = ([start, end]: Place) => end - start

function contentOf(html: string, name: string): string | undefined {
  const place = placeOf(html, name)
  return place && html.slice(...place)
}

/** The place of the content of the first element with this name. With `toLast`, it goes on to the end of the last one. */
function placeOf(html: string, name: string, toLast = false): Place | undefined {
  const begin = new RegExp(`<${name}(?=[\\s/>])`, 'i').exec(html)
  const start = begin ? html.indexOf('>', begin.index) + 1 : 0
  if (start === 0) return undefined
  const ends = new RegExp(`</${name}>`, 'gi')
  ends.lastIndex = start
  let end = ends.exec(html)?.index
  for (let next = end; toLast && next !== undefined; next = ends.exec(html)?.index) end = next
  return end === undefined ? undefined : [start, end]
}

function lastFooter(html: string): string {
  const before = /^[\s\S]*(?=<footer[\s/>])/i.exec(html)?.[0]
  return (before !== undefined && contentOf(html.slice(before.length), 'footer')) || ''
}

const PIECE = 2 ** 13
/** The most characters in which a page can write a single one. */
const LONGEST_ENTITY = 10

/**
 * A page's text without its tags. It is read in pieces until there is enough, which would do if half of it were blanks.
 */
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
  // Only looks up to the last end of a tag. Each "<" after it would be followed through the whole rest of the piece.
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

/** A text without its empty lines. The blanks at the beginning of a line stay. */
export const plainText = (body: string): string =>
  body.replace(/\s+/g, blank => (blank.includes('\n') ? blank.slice(blank.lastIndexOf('\n')) : blank)).trim()

/** A page with less text may not be written yet. */
export const SHELL_TEXT_FLOOR = 200
const SHELL_MIN_SCRIPTS = 2

/** Whether a page says so little because its scripts haven't written the rest yet. */
export const isJsShell = (html: string, extractedText: string): boolean =>
  extractedText.length < SHELL_TEXT_FLOOR && (html.match(/<script\b/gi)?.length ?? 0) >= SHELL_MIN_SCRIPTS

const CUT = '\n…[truncated]'

/** A text, cut to the length that a model is given. */
export const cut = (text: string, length: number): string =>
  text.length > length ? firstPart(text, length) + CUT : text

/** All that is worth reading, in this length. A footer stands at the end of long pages, too. */
export function allOf({ text, rest, footer }: Readable, length: number): string {
  const story = [text, rest].filter(Boolean).join('\n')
  if (!footer) return cut(story, length)
  return `${cut(story, Math.max(0, length - CUT.length - 1 - footer.length))}\n${footer}`.trimStart()
}
