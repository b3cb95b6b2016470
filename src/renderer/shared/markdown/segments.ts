export type OutputSegment =
  | { readonly type: 'text'; readonly content: string }
  | { readonly type: 'code'; readonly content: string; readonly language: string }

/** The beginning of a block of code. */
interface Opening {
  /** The sign that begins the block, repeated. It is closed by at least as many. */
  readonly sign: string
  readonly language: string
  /**
   * How far from the line's start it stands. Models also begin code behind other text, and then end it in the middle of
   * a line, too.
   */
  readonly at: number
}

/** A block of code inside a list, which stays a part of the list's text. */
const NESTED_FENCE = /^(?:\s|[-*+]\s|\d+[.)]\s)+(?:`{3}|~{3})[^`]*$/

/** A table's head. If the table is cut into pieces, it is repeated above each of them. */
const TABLE_HEAD = /^\|.*\n\|[-:| \t]+\r?\n/m

/**
 * A piece of text ends at a blank line. If there is none, it ends after the first length, and inside a list's code
 * after the second.
 */
const LONG = 5000
const LONGEST = 50_000
/** A paragraph in one line is cut only here, since every cut looks like the end of one. */
const LONGEST_LINE = 20_000

/**
 * Cuts a model's text into blocks of code and pieces of text, each complete in itself, so that only the last one
 * changes while the text grows.
 */
export function parseOutputSegments(text: string): OutputSegment[] {
  const segments: OutputSegment[] = []
  let from = 0
  let fence: Opening | null = null
  let isNested = false
  let afterBlank = false
  let tableHead = ''

  const endText = (to: number) => {
    const content = text.slice(from, to)
    if (content.trim()) segments.push({ type: 'text', content: tableHead + content })
    from = to
    tableHead = ''
  }
  const addCode = ({ language }: Opening, to: number) =>
    segments.push({ type: 'code', content: text.slice(from, to), language })

  for (let start = 0, end = 0; start < text.length; start = end + 1) {
    end = text.indexOf('\n', start)
    if (end < 0) end = text.length
    const line = text.slice(start, end)

    if (fence) {
      const close = closing(line, fence)
      if (!close) continue
      addCode(fence, start + close.at)
      from = Math.min(start + close.after, text.length)
      fence = null
      continue
    }

    const length = start - from
    const mayEnd = !isNested && /^\S/.test(line) && (afterBlank || length > LONG)
    if (mayEnd || length > LONGEST) {
      const isTable = line.startsWith('|') && !afterBlank
      const [head = ''] = (isTable && TABLE_HEAD.exec(tableHead + text.slice(from, start))) || []
      endText(start)
      tableHead = head
      isNested = false
    }
    afterBlank = line.trim() === ''
    if (end - start > LONGEST_LINE) endText(start)
    while (end - from > LONGEST_LINE && from >= start) {
      const blank = text.lastIndexOf(' ', from + LONGEST_LINE)
      endText(blank > from ? blank + 1 : from + LONGEST_LINE)
    }

    const isNestedFence = NESTED_FENCE.test(line)
    if (isNestedFence) isNested = !isNested
    fence = isNestedFence || isNested ? null : openingIn(line)
    if (!fence) continue
    endText(start + fence.at)
    from = end + 1
  }

  if (fence) addCode(fence, text.length)
  else endText(text.length)
  return segments
}

/** Puts segments together, so that each part but the last has a certain length. */
export function inParts(segments: readonly OutputSegment[]): OutputSegment[][] {
  const parts: OutputSegment[][] = [[]]
  let length = 0
  for (const segment of segments) {
    if (length > LONG) {
      parts.push([])
      length = 0
    }
    parts.at(-1)?.push(segment)
    length += segment.content.length
  }
  return parts
}

/**
 * Finds the beginning of a block of code: three signs or more, and perhaps a word. Behind other text, it has to end the
 * line and hold the line's only backticks.
 */
function openingIn(line: string): Opening | null {
  const at = line.startsWith('~~~') ? 0 : line.indexOf('`')
  if (at < 0) return null
  const [all, sign = '', word] = /^(`{3,}|~{3,})[ \t]*([^\s`]*)/.exec(line.slice(at)) ?? []
  if (!all || line.includes('`', at + sign.length)) return null
  return at === 0 || line.trimEnd().length === at + all.length ? { at, sign, language: word || 'text' } : null
}

/** Where in this line the code ends, and where the text goes on; null if it doesn't end here. */
function closing(line: string, fence: Opening): { at: number; after: number } | null {
  const at = line.indexOf(fence.sign)
  if (fence.at > 0) return at < 0 ? null : { at, after: at + fence.sign.length }
  const isClosing = at >= 0 && at < 4 && [...line.trim()].every(each => each === fence.sign[0])
  return isClosing ? { at: 0, after: line.length + 1 } : null
}
