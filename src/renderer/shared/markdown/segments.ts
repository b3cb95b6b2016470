export type OutputSegment =
  | { readonly type: 'text'; readonly content: string }
  | { readonly type: 'code'; readonly content: string; readonly language: string }

interface Fence {
  /** What closes it: at least as many of the same sign. */
  readonly sign: string
  readonly language: string
  /** Where its code begins. */
  readonly from: number
  /** One that a model opened behind other text may also be closed before other text. */
  readonly loose: boolean
}

const OPENING = /^(`{3,}|~{3,})\s*([^\s`]*)[^`]*$/
/** Inside a list, where code is a part of the list's text. */
const NESTED_FENCE = /^(?:\s+|(?:[-*+]|\d+[.)])\s+)+(`{3,}|~{3,})[^`]*$/

/** Once it is so long, a piece ends without a blank line too, and a table or a list's code at the latest there. */
const LONG = 5000
const LONGEST = 50_000

/**
 * Cuts a model's text into blocks of code and pieces of text, each complete in itself, so that only the last one
 * changes while the text grows.
 */
export function parseOutputSegments(text: string): OutputSegment[] {
  const segments: OutputSegment[] = []
  let from = 0
  let fence: Fence | null = null
  let isNested = false
  let afterBlank = false

  const endText = (to: number) => {
    const content = text.slice(from, to)
    if (content.trim()) segments.push({ type: 'text', content })
    from = to
  }

  for (let start = 0, end = 0; start < text.length; start = end + 1) {
    end = text.indexOf('\n', start)
    if (end < 0) end = text.length
    const line = text.slice(start, end)

    if (fence) {
      const close = closing(line, fence)
      if (!close) continue
      const content = text.slice(fence.from, start + close.at)
      segments.push({ type: 'code', content, language: fence.language })
      from = Math.min(start + close.after, text.length)
      fence = null
      continue
    }

    const length = start - from
    const isLong = length > (line.startsWith('|') ? LONGEST : LONG)
    const mayEnd = !isNested && /^\S/.test(line) && (afterBlank || isLong)
    if (mayEnd || length > LONGEST) {
      endText(start)
      isNested = false
    }
    afterBlank = line.trim() === ''
    if (end - start > LONG) endText(start)
    while (end - from > LONG && from >= start) {
      const blank = text.lastIndexOf(' ', from + LONG)
      endText(blank > from ? blank + 1 : from + LONG)
    }

    if (NESTED_FENCE.test(line)) isNested = !isNested
    if (isNested) continue
    const opening = OPENING.exec(line)
    const loose = opening ? null : looseOpening(line)
    const [all = '', sign = '', word = ''] = opening ?? loose ?? []
    if (!sign) continue
    endText(end - all.length)
    fence = { sign, language: word || 'text', from: end + 1, loose: loose !== null }
  }

  if (fence) segments.push({ type: 'code', content: text.slice(fence.from), language: fence.language })
  else endText(text.length)
  return segments
}

/** Three backticks and a word at the end of a line of text, which has no other backticks. */
function looseOpening(line: string): RegExpExecArray | null {
  const at = line.indexOf('`')
  return at > 0 && line.slice(0, at).trim() ? /^(```)(\w*)$/.exec(line.slice(at)) : null
}

/** Where in this line the code ends and the text goes on. */
function closing(line: string, { sign, loose }: Fence): { at: number; after: number } | null {
  const at = line.indexOf(sign)
  if (loose) return at < 0 ? null : { at, after: at + sign.length }
  const isClosing = at >= 0 && at < 4 && [...line.trim()].every(each => each === sign[0])
  return isClosing ? { at: 0, after: line.length + 1 } : null
}
