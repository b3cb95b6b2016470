import { type Part, splitAtCode } from '../../../frame/text/index.ts'
import {
  CALL_TAGS,
  FIRST_CALL,
  isStartOfCallTag,
  whereBareCallMayBegin,
  withoutTagFragment,
} from './calls.ts'

const MARKER = /\[removed:[^\]]*\]/gi
const CALL_TAG = new RegExp(`</?(?:${CALL_TAGS.join('|')})(?:\\s[^<>]*)?/?>`, 'gi')
const BLANKS_BEFORE_BREAK = /(?<![ \t])[ \t]+\n/g
/**
 * A block of code without content. It is left over when an action is removed. What has words behind its signs is a
 * sentence: “Use ``` to begin a block.”
 */
const EMPTY_CODE = /^([`~]{3,})(?![`~])[\w+#-]*[ \t]*(?:\n\s*)?\1?$/

/**
 * Everything that is shown, spoken or stored as the chief's words has passed through here. Only calls are taken out:
 * any other tag is text, such as the "<name>" of a letter.
 */
export const sanitizeForDisplay = (text: string): string =>
  tidied(tidied(withoutMarkers(text).replace(CALL_TAG, ''), withoutEmptyCode), withoutGaps).trim()

const tidied = (text: string, tidy: (part: Part) => string) => splitAtCode(text).map(tidy).join('')

const withoutEmptyCode = ({ text, isCode }: Part) => (isCode && EMPTY_CODE.test(text) ? '' : text)

const withoutGaps = ({ text, isCode }: Part) =>
  isCode ? text : text.replace(BLANKS_BEFORE_BREAK, '\n').replace(/\n{3,}/g, '\n\n')

function withoutMarkers(text: string): string {
  // Beyond the last bracket every beginning of a marker would be followed to the end of the text in vain.
  const end = text.lastIndexOf(']') + 1
  return text.slice(0, end).replace(MARKER, '') + text.slice(end)
}

const LAST_NAME = /<\/?([\w:.-]*)$/

/** Lets through what the user may see of a reply while it arrives: nothing from the first call on, and no part of one. */
export function createReplyFilter() {
  /** Text that isn't shown yet: it may be the beginning of a call, or blanks that turn out to be at the end. */
  let held = ''
  let before = ''
  let isOver = false

  return {
    /** Adds a piece of the reply, and answers what can be shown now. */
    take(piece: string): string {
      if (isOver) return ''
      const text = held + piece
      if (!piece.trim() && !held.includes('<')) {
        held = text
        return ''
      }
      const last = LAST_NAME.exec(text)
      const end =
        last && isStartOfCallTag(String(last[1]))
          ? last.index
          : Math.max(0, whereBareCallMayBegin(before + text) - before.length)
      const known = text.slice(0, end).trimEnd()
      const call = (before + known).search(FIRST_CALL) - before.length
      isOver = call >= 0
      held = isOver ? '' : text.slice(known.length)
      const shown = isOver ? known.slice(0, call).trimEnd() : known
      before = shown.at(-1) ?? before
      return shown
    },
    /** Answers the rest, when the reply is complete. */
    end: (): string =>
      withoutTagFragment(before + held)
        .slice(before.length)
        .trimEnd(),
  }
}
