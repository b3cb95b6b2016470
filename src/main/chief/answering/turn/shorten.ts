import { firstPart, withEndMarker } from '../../../frame/text/index.ts'
import type { Conversation } from './turn.ts'

/** A result shorter than this is kept as it is. */
const LEAST = 2000

/**
 * Makes what the model is asked shorter, and answers whether that was possible. First each action goes without its
 * description, then the older half of the conversation, and at last what was read in this turn.
 */
export function shorten(conversation: Conversation): boolean {
  const { messages } = conversation
  if (!conversation.isShort) {
    conversation.isShort = true
    return true
  }
  if (conversation.earlier > 0) {
    const half = messages.findIndex(({ role }, index) => role === 'user' && index >= conversation.earlier / 2)
    messages.splice(0, half)
    conversation.earlier -= half
    conversation.unseen += half
    // What is known of the user may have gone for the last exchange, and has room again without that.
    conversation.profile = undefined
    return true
  }
  // The user's own message comes first, and can begin with what they have read beside the reply before it.
  const results = messages.slice(1).filter(({ content }) => content.startsWith('[capability_result]'))
  const [longest] = results.toSorted((a, b) => b.content.length - a.content.length)
  if (!longest || longest.content.length < LEAST) return false
  const content = withEndMarker(`${firstPart(longest.content, longest.content.length / 2)}\n…[shortened]`)
  messages[messages.indexOf(longest)] = { ...longest, content }
  return true
}
