import { CALL_TAGS } from './tags.ts'

const MARKER = /\[removed:[^\]]*\]/gi
const TAG = /<\/?[a-z][\w:.-]*(?:\s[^<>]*)?\/?>/gi
const LAST_OPENING = /(?<!\w)<\/?([\w:.-]*)$/

export const withoutTags = (text: string): string => text.replace(TAG, '')

/** Everything that is shown, spoken or stored as the chief's words has passed through here. */
export const sanitizeForDisplay = (text: string): string =>
  withoutTags(text.replace(MARKER, ''))
    .replace(/[ \t]+\n/g, '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim()

/** A reply can end in the middle of the name with which a call begins. */
export function withoutTagFragment(text: string): string {
  const name = LAST_OPENING.exec(text)?.[1]?.toLowerCase()
  const isFragment = name !== undefined && CALL_TAGS.some(tag => tag.startsWith(name))
  return isFragment ? text.replace(LAST_OPENING, '') : text
}
