import { ACTION_TAG, FABRICATED_TAGS, NAME_END } from './tags.ts'

const NAMES = FABRICATED_TAGS.join('|')
const BLOCK = new RegExp(`<(${NAMES})(?:\\s[^>]*)?>[\\s\\S]*?</\\1\\s*>`, 'gi')
/** Anything else that wraps JSON is taken for a call, too. */
const JSON_BLOCK = /<([a-z_]{3,40})(?:\s[^>]*)?>\s*[[{][\s\S]*?[\]}]\s*<\/\1\s*>/gi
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
  const note = (tag: string) => {
    if (!stripped.includes(tag)) stripped.push(tag)
    return ''
  }
  const text = reply
    .replace(BLOCK, (_block, tag: string) => {
      stripped.push(tag)
      return `[removed: I emitted a '${tag}' block, but the only way I execute anything is a ${ACTION_TAG} the engine verifies — no such tool ran, and any result I described alongside it did not happen]`
    })
    .replace(JSON_BLOCK, (block, tag: string) => {
      if (tag === ACTION_TAG) return block
      stripped.push(tag)
      return `[removed: unrecognized '${tag}' block — nothing was executed]`
    })
    .replace(CUT_OFF, (_rest, tag: string) => note(tag))
    .replace(STRAY, (_stray, tag: string) => note(tag))
  return { text, stripped }
}
