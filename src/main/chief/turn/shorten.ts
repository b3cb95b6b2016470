import { firstPart } from '../../text/index.ts'
import type { Turn } from './rounds.ts'

/** A result shorter than this is kept as it is. */
const LEAST = 2000
const END = 500

/**
 * Makes what the model is asked shorter, and answers whether that was possible. First each action goes without its
 * description, then the older half of the conversation, and at last what was read in this turn.
 */
export function shorten(
  turn: Pick<Turn, 'systemPrompt' | 'shortPrompt' | 'isShort' | 'messages' | 'earlier'>,
): boolean {
  const { messages } = turn
  if (!turn.isShort) {
    turn.isShort = true
    turn.systemPrompt = turn.shortPrompt()
    return true
  }
  if (turn.earlier > 0) {
    const half = messages.findIndex(({ role }, index) => role === 'user' && index >= turn.earlier / 2)
    messages.splice(0, half)
    turn.earlier -= half
    return true
  }
  const results = messages.filter(({ content }) => content.startsWith('[capability_result]'))
  const [longest] = results.toSorted((a, b) => b.content.length - a.content.length)
  if (!longest || longest.content.length < LEAST) return false
  messages[messages.indexOf(longest)] = { ...longest, content: withoutMiddle(longest.content) }
  return true
}

/** Its last lines say where outside text ends. */
const withoutMiddle = (text: string): string =>
  `${firstPart(text, text.length / 2 - END)}\n…[shortened]…\n${text.slice(-END).replace(/^[\uDC00-\uDFFF]/, '')}`
