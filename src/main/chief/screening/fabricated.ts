import { partsOf } from './code.ts'
import { ACTION_TAG, FABRICATED_TAGS, NAME_END } from './tags.ts'

const NAMES = FABRICATED_TAGS.join('|')
const INVENTED: Block = {
  opening: new RegExp(`<(${NAMES})(?:\\s[^<>]*)?>`, 'gi'),
  closing: new RegExp(`</(${NAMES})\\s*>`, 'gi'),
}
/** Anything else that wraps JSON is taken for a call, too, unless it stands in code. */
const WITH_JSON: Block = {
  opening: /<([a-z_]{3,40})(?:\s[^<>]*)?>\s*[[{]/gi,
  closing: /[\]}]\s*<\/([a-z_]{3,40})\s*>/gi,
}
/** A call that the model never finished. */
const CUT_OFF = new RegExp(`<(${NAMES})${NAME_END}(?:[^<>]*|[^<>]*>\\s*[[{<][\\s\\S]*)$`, 'i')
const STRAY = new RegExp(`</?(${NAMES})(?:\\s[^<>]*)?/?>`, 'gi')

export interface Screened {
  readonly text: string
  /** The names of the tags that were removed, in this order. */
  readonly stripped: readonly string[]
}

/** Takes out invented tool calls, leaving a marker for the model where a whole one stood. */
export function scrubFabricatedBlocks(reply: string): Screened {
  const stripped: string[] = []
  const note = (_stray: string, tag: string) => {
    if (!stripped.includes(tag)) stripped.push(tag)
    return ''
  }
  const withoutInvented = replaceBlocks(reply, reply, INVENTED, tag => {
    stripped.push(tag)
    return `[removed: I emitted a '${tag}' block, but the only way I execute anything is a ${ACTION_TAG} the engine verifies — no such tool ran, and any result I described alongside it did not happen]`
  })
  const prose = withoutTagsInCode(withoutInvented)
  const text = replaceBlocks(withoutInvented, prose, WITH_JSON, (tag, block) => {
    if (tag === ACTION_TAG) return block
    stripped.push(tag)
    return `[removed: unrecognized '${tag}' block — nothing was executed]`
  })
  return { text: text.replace(CUT_OFF, note).replace(STRAY, note), stripped }
}

/** The same text, as long as before. */
const withoutTagsInCode = (text: string) =>
  partsOf(text)
    .map(part => (part.isCode ? part.text.replaceAll('<', ' ') : part.text))
    .join('')

interface Block {
  readonly opening: RegExp
  readonly closing: RegExp
}

/**
 * Replaces each stretch from an opening to the next closing of the same name. One expression for both would look for
 * each closing up to the end of the text, and take minutes for a text full of openings.
 */
function replaceBlocks(
  text: string,
  searched: string,
  { opening, closing }: Block,
  replacement: (tag: string, block: string) => string,
): string {
  const closings = new Map<string, { readonly start: number; readonly end: number }[]>()
  for (const { 0: found, 1: tag = '', index } of [...searched.matchAll(closing)].reverse()) {
    const name = tag.toLowerCase()
    const ofName = closings.get(name) ?? []
    closings.set(name, ofName)
    ofName.push({ start: index, end: index + found.length })
  }
  if (closings.size === 0) return text

  let replaced = ''
  let from = 0
  for (const { 0: found, 1: tag = '', index } of searched.matchAll(opening)) {
    const ofName = closings.get(tag.toLowerCase())
    if (!ofName || index < from) continue
    while ((ofName.at(-1)?.start ?? Infinity) < index + found.length) ofName.pop()
    const end = ofName.at(-1)?.end
    if (end === undefined) continue
    replaced += text.slice(from, index) + replacement(tag, text.slice(index, end))
    from = end
  }
  return replaced + text.slice(from)
}
