import { firstPart } from '../../text/index.ts'

/** Parts of a page that nobody reads it for. */
const LEFT_OUT = ['script', 'style', 'noscript', 'svg', 'nav', 'footer', 'aside', 'form']

/** A page's title and what it says, without its scripts, menus and forms. */
export function extractReadable(html: string): { title?: string; text: string } {
  const title = contentOf(html, 'title')
  let body = html
  for (const name of LEFT_OUT) body = without(body, opening(name), closing(name))
  body = without(body, /<!--/g, /-->/g)
  const main = contentOf(body, 'article') ?? contentOf(body, 'main') ?? body
  return {
    ...(title !== undefined && { title: decodeEntities(title).replace(/\s+/g, ' ').trim() }),
    text: linesOf(decodeEntities(withoutTags(main))),
  }
}

const opening = (name: string) => new RegExp(`<${name}(?=[\\s/>])`, 'gi')
const closing = (name: string) => new RegExp(`</${name}>`, 'gi')

/**
 * Takes out each stretch from its beginning to the first end after it. Every character is looked at once: a page of
 * many beginnings without an end must not keep anybody busy.
 */
function without(text: string, begins: RegExp, ends: RegExp): string {
  const kept: string[] = []
  let from = 0
  for (let begin = begins.exec(text); begin; begin = begins.exec(text)) {
    ends.lastIndex = begins.lastIndex
    if (!ends.exec(text)) break
    kept.push(text.slice(from, begin.index))
    from = ends.lastIndex
    begins.lastIndex = from
  }
  return kept.length === 0 ? text : [...kept, text.slice(from)].join(' ')
}

/** What stands in the first element of this name. */
function contentOf(html: string, name: string): string | undefined {
  const begin = opening(name).exec(html)
  if (!begin) return undefined
  const start = html.indexOf('>', begin.index) + 1
  const ends = closing(name)
  ends.lastIndex = start
  const end = start > 0 ? ends.exec(html) : null
  return end ? html.slice(start, end.index) : undefined
}

const LINE_END = /^<(?:\/(?:p|div|h[1-6]|li|tr|section|header|br)|br\s*\/?>$)/i

function withoutTags(html: string): string {
  // Behind the last tag's end, each "<" would be searched to the end of the page.
  const end = html.lastIndexOf('>') + 1
  const text = html.slice(0, end).replace(/<[a-z/!?][^>]*>/gi, tag => (LINE_END.test(tag) ? '\n' : ' '))
  return text + html.slice(end)
}

const linesOf = (text: string) =>
  text
    .replace(/[ \t\u00a0]+/g, ' ')
    .split('\n')
    .map(line => line.trim())
    .filter(Boolean)
    .join('\n')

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
