import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { characterEntities } from 'character-entities'

/** A stored page, with the hash that it had when it was stored. */
export interface StoredPage {
  readonly path: string
  readonly hash: string
}

export interface ReadPage {
  readonly bytes: number
  /** Null where the page has been changed since. */
  readonly text: string | null
  /** The text as a reader of the page sees it, with its signs: “< 25,000 €”. */
  readonly seen: string
  /** Where the page's own text begins in that, behind its menus. */
  readonly begin: number
}

/** The text of stored pages. Some are huge, and some built to keep their readers busy. */
export async function readPages(pages: readonly StoredPage[]): Promise<ReadPage[]> {
  const read: ReadPage[] = []
  for (const { path, hash } of pages) {
    const content = await readFile(path)
    const isWhole = createHash('sha256').update(content).digest('hex') === hash
    read.push({
      bytes: content.length,
      ...(isWhole ? textOf(content.toString()) : { text: null, seen: '', begin: 0 }),
    })
  }
  return read
}

/** If less text than this follows the mark for the page's own text, the mark is wrong. */
const LEAST_LEFT = 200

function textOf(html: string) {
  const marked = withoutCode(html)
  const seen = textBetweenTags(marked, true)
  const mark = [/<main[\s>]/i, /<[a-z]+\s[^<>]{0,500}role=["']?main\b/i, /<article[\s>]/i]
    .map(sign => marked.search(sign))
    .find(at => at >= 0)
  const before = textBetweenTags(marked.slice(0, mark ?? 0), true).length
  return { text: textBetweenTags(marked), seen, begin: seen.length - before < LEAST_LEFT ? 0 : before }
}

/** The text of a page without code, tags and named signs, its blanks made one. Passages are found by their place in it. */
export const htmlToText = (html: string): string => textBetweenTags(withoutCode(html))

const CODE = ['script', 'style'].map(name => ({
  whole: new RegExp(`<${name}[\\s\\S]*?</${name}>`, 'gi'),
  toLastEnd: new RegExp(`^[\\s\\S]*</${name}>`, 'i'),
}))

function withoutCode(html: string): string {
  return CODE.reduce((left, { whole, toLastEnd }) => {
    // An opening tag behind the last closing one has no end. Looking for it each time would take very long in some
    // pages.
    const ended = toLastEnd.exec(left)?.[0] ?? ''
    return ended.replace(whole, ' ') + left.slice(ended.length)
  }, html)
}

const NAMED_SIGN = /&[a-z]+;/y
const ANY_SIGN = /&(?:([a-z][a-z\d]*)|#(\d{1,7})|#x([\da-f]{1,6}));/iy
/** What pages write as numbers in an older way, such as &#150;. */
const OLDER = new TextDecoder('windows-1252')

/** The sign that is written in code here, such as &lt; or &#8217;. */
function signAt(html: string, at: number): { readonly sign: string; readonly end: number } | undefined {
  ANY_SIGN.lastIndex = at
  const [written, name, number, hex] = ANY_SIGN.exec(html) ?? []
  if (!written) return undefined
  const code = number ? Number(number) : Number.parseInt(hex ?? '', 16)
  const sign = name
    ? characterEntities[name]
    : code >= 0x80 && code < 0xa0
      ? OLDER.decode(Uint8Array.of(code))
      : code <= 0x10ffff && (code < 0xd800 || code > 0xdfff)
        ? String.fromCodePoint(code)
        : undefined
  return sign === undefined ? undefined : { sign, end: at + written.length }
}
const [BLANK, AMPERSAND, TAG_START, TAG_END] = [0x20, 0x26, 0x3c, 0x3e]
/** Where a long word may be broken. Readers don't see these, and quote the word in one piece. */
const [SOFT_HYPHEN, ZERO_WIDTH_SPACE] = [0xad, 0x200b]
const BREAK_TAG = /<wbr\b[^<>]*>/iy
/** For each character whether it is a blank. */
const BLANKS = Uint8Array.from({ length: 2 ** 16 }, (_, code) => Number(/\s/.test(String.fromCharCode(code))))

/**
 * Goes character by character. In a page that consists of nothing but signs, replacing them takes many times as long.
 */
function textBetweenTags(html: string, hasSigns = false): string {
  const text = new Uint16Array(html.length)
  const lastEnd = html.lastIndexOf('>')
  let length = 0
  let isGap = false
  for (let at = 0; at < html.length; at++) {
    const written = hasSigns && html.charCodeAt(at) === AMPERSAND ? signAt(html, at) : undefined
    const breakEnd = hasSigns ? endOfBreak(html, at, written) : at
    if (breakEnd > at) {
      at = breakEnd - 1
      continue
    }
    if (written && !/\s|\p{C}/u.test(written.sign)) {
      if (isGap && length > 0) text[length++] = BLANK
      isGap = false
      for (let unit = 0; unit < written.sign.length; unit++) text[length++] = written.sign.charCodeAt(unit)
      at = written.end - 1
      continue
    }
    const end = written?.end ?? endOfSign(html, at, lastEnd)
    if (end > at) {
      isGap = true
      at = end - 1
      continue
    }
    if (isGap && length > 0) text[length++] = BLANK
    isGap = false
    text[length++] = html.charCodeAt(at)
  }
  return Buffer.from(text.buffer, 0, length * 2).toString('utf16le')
}

/** If a place where a word may be broken is marked here, the end of that mark; else the same place. */
function endOfBreak(html: string, at: number, written: ReturnType<typeof signAt>): number {
  const code = written ? written.sign.charCodeAt(0) : html.charCodeAt(at)
  if (code === SOFT_HYPHEN || code === ZERO_WIDTH_SPACE) return written?.end ?? at + 1
  BREAK_TAG.lastIndex = at
  return code === TAG_START && !written && BREAK_TAG.test(html) ? BREAK_TAG.lastIndex : at
}

/** If a tag, a named sign or a blank begins here, the place where it ends; else the same place. */
function endOfSign(html: string, at: number, lastEnd: number): number {
  const code = html.charCodeAt(at)
  if (code === TAG_START) {
    const isTag = at < lastEnd && html.charCodeAt(at + 1) !== TAG_END
    return isTag ? html.indexOf('>', at) + 1 : at
  }
  if (code === AMPERSAND) {
    NAMED_SIGN.lastIndex = at
    return NAMED_SIGN.test(html) ? NAMED_SIGN.lastIndex : at
  }
  return at + (BLANKS[code] ?? 0)
}
