import { firstPart, withEndMarker } from '../../text/index.ts'
import type { Turn } from './rounds.ts'

/** A result shorter than this is kept as it is. */
const LEAST = 2000

/**
 * Makes what the model is asked shorter, and answers whether that was possible. First each action goes without its
 * description, then the older half of the conversation, and at last what was read in this turn.
 */
export function shorten(turn: Pick<Turn, 'isShort' | 'messages' | 'earlier' | 'unseen'>): boolean {
  const { messages } = turn
  if (!turn.isShort) {
    turn.isShort = true
    return true
  }
  if (turn.earlier > 0) {
    const half = messages.findIndex(({ role }, index) => role === 'user' && index >= turn.earlier / 2)
    messages.splice(0, half)
    turn.earlier -= half
    turn.unseen += half
    return true
  }
  const results = messages.filter(({ content }) => content.startsWith('[capability_result]'))
  const [longest] = results.toSorted((a, b) => b.content.length - a.content.length)
  if (!longest || longest.content.length < LEAST) return false
  const content = withEndMarker(`${firstPart(longest.content, longest.content.length / 2)}\n…[shortened]`)
  messages[messages.indexOf(longest)] = { ...longest, content }
  return true
}
