import { partsOf } from './code.ts'
import { CALL_TAGS } from './tags.ts'

const MARKER = /\[removed:[^\]]*\]/gi
const CALL_TAG = new RegExp(`</?(?:${CALL_TAGS.join('|')})(?:\\s[^<>]*)?/?>`, 'gi')
const TAG = /<\/?[a-z][\w:.-]*(?:\s[^<>]*)?\/?>/gi
const BLANKS_BEFORE_BREAK = /(?<![ \t])[ \t]+\n/g
const LAST_OPENING = /(?<!\w)<\/?([\w:.-]*)$/

/**
 * Everything that is shown, spoken or stored as the chief's words has passed through here. Code stays as it was written,
 * but for the tags of calls.
 */
export const sanitizeForDisplay = (text: string): string =>
  partsOf(withoutMarkers(text).replace(CALL_TAG, ''))
    .map(part => (part.isCode ? part.text : asProse(part.text)))
    .join('')
    .trim()

const asProse = (text: string) =>
  text
    .replace(TAG, '')
    .replace(BLANKS_BEFORE_BREAK, '\n')
    .replace(/\n{3,}/g, '\n\n')

function withoutMarkers(text: string): string {
  // Beyond the last bracket every beginning of a marker would be followed to the end of the text in vain.
  const end = text.lastIndexOf(']') + 1
  return text.slice(0, end).replace(MARKER, '') + text.slice(end)
}

/** A reply can end in the middle of the name with which a call begins. */
export function withoutTagFragment(text: string): string {
  const name = LAST_OPENING.exec(text)?.[1]
  return name !== undefined && beginsCall(name) ? text.replace(LAST_OPENING, '') : text
}

/** Whether the name of a call can begin like this. */
export const beginsCall = (name: string): boolean => CALL_TAGS.some(tag => tag.startsWith(name.toLowerCase()))
