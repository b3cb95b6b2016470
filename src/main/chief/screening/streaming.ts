import { withoutTagFragment, withoutTags } from './display.ts'
import { CALL_TAGS, NAME_END } from './tags.ts'

const CALL = new RegExp(`</?(?:${CALL_TAGS.join('|')})${NAME_END}|<[a-z_]{3,40}(?:\\s[^<>]*)?>\\s*[[{]`, 'i')
/** As in "a < b", where no tag can follow. */
const PLAIN_LESS_THAN = /<(?![/a-z]|$)/gi

/** How much of the text can be shown while the rest may still turn its end into a tag. */
export function safeStreamEnd(text: string): number {
  const last = text.lastIndexOf('<')
  return last < 0 || text.includes('>', last) ? text.length : last
}

/**
 * What the user may see of a reply that has arrived so far: nothing from the first call on, no tag, and no part of
 * one. With more of the reply it only ever grows.
 */
export function shownSoFar(reply: string, isComplete = false): string {
  const call = reply.search(CALL)
  const text = call < 0 ? reply : reply.slice(0, call)
  if (isComplete) return withoutTags(withoutTagFragment(text))
  return withoutTags(text.slice(0, safeStreamEnd(text.replace(PLAIN_LESS_THAN, ' '))))
}
