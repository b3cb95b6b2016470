import { splitAtCode } from '../../../frame/text/index.ts'
import type { ChatRequest } from './types.ts'

const OPEN = '<think>'
const CLOSE = '</think>'

/**
 * Keeps a model's thinking apart from its answer. Some vendors send it by itself; many models that run on one's own
 * computer write it into the answer, between tags at its beginning. Some servers leave the first tag out: then all
 * before the second one was no answer, and `onNewAnswer` is called.
 */
export function thinkingApart(onThinking: ChatRequest['onThinking'], onNewAnswer: () => void) {
  let state: 'beginning' | 'thinking' | 'gap' | 'answer' = 'beginning'
  let held = ''
  let isThinking = false
  /** Whether it is known what the model has thought. Until then, `said` may be that, and is searched for the tag. */
  let hasThought = false
  let said = ''
  /** The end of `said`: the tag can come in pieces, and only what follows it tells whether it ends thoughts. */
  let last = ''

  function think(text: string): void {
    if (!text) return
    isThinking = true
    hasThought = true
    onThinking?.(text, false)
  }

  /** What the piece adds to the answer. */
  function take(piece: string): string {
    const text = unlessThought(state === 'answer' ? piece : sort(piece))
    if (text) endThinking()
    return text
  }

  function unlessThought(text: string): string {
    if (hasThought) return text
    said += text
    const latest = last + text
    last = /<\/think>\s*$/.exec(latest)?.[0] ?? latest.slice(-CLOSE.length)
    // To search a long answer with each of its pieces would take long.
    const end = latest.includes(CLOSE) ? loneEnd(said.length - latest.length) : -1
    if (end < 0) return text
    onNewAnswer()
    think(said.slice(0, end))
    hasThought = true
    state = 'gap'
    held = said.slice(end + CLOSE.length)
    return sort('')
  }

  /** Where a closing tag stands that ends thoughts; -1 if nowhere. */
  function loneEnd(from: number): number {
    let end = said.indexOf(CLOSE, from)
    while (end >= 0 && !endsThoughts(said.slice(0, end), said.slice(end + CLOSE.length))) {
      end = said.indexOf(CLOSE, end + 1)
    }
    return end
  }

  function sort(piece: string): string {
    held += piece
    if (state === 'beginning') {
      const text = held.trimStart()
      if (text.length < OPEN.length && OPEN.startsWith(text)) return ''
      if (!text.startsWith(OPEN)) return answer()
      state = 'thinking'
      hasThought = true
      held = text.slice(OPEN.length)
    }
    if (state === 'thinking') {
      const end = held.indexOf(CLOSE)
      // The last characters may be the beginning of the closing tag.
      const known = end < 0 ? Math.max(held.length - CLOSE.length + 1, 0) : end
      think(held.slice(0, known))
      held = held.slice(known)
      if (end < 0) return ''
      state = 'gap'
      held = held.slice(CLOSE.length)
    }
    held = held.trimStart()
    return held && answer()
  }

  function answer(): string {
    state = 'answer'
    return held
  }

  function endThinking(): void {
    if (isThinking) onThinking?.('', true)
    isThinking = false
  }

  /** What was held back for a tag that never came. */
  function end(): string {
    endThinking()
    return state === 'beginning' ? held.trim() : ''
  }

  return { think, take, end }
}

/**
 * A block of code, or anything but a blank, with the quotation marks or stars that close there. Words that no blanks
 * divide, as in Chinese, don't count: an answer can have the tag between them.
 */
const END = /(?:^\s*```|[^\s：\p{Lo}\p{Ps}\p{Pi}"'`*_])[\p{Pi}"'`*_]*$/u

/** A text in which every quotation and all code is closed again. */
const CLOSED = /^(?:[^"`“„]|"(?:[^"\\]|\\.)*"|`[^`]*`|[“„][^“”"]*[“”"])*$/

/**
 * Whether the closing tag between these ends thoughts: at the beginning of a line, or right behind other text where
 * something follows. An answer can speak of the tag, too, and loses nothing then.
 */
function endsThoughts(before: string, after: string): boolean {
  const line = before.slice(before.lastIndexOf('\n') + 1)
  // A quotation can have several lines, but a mark on an earlier one can also be left open.
  const isClosed = CLOSED.test(line) || CLOSED.test(before)
  const isAtEnd = line.trim() === '' || (after.trim() !== '' && END.test(line) && isClosed)
  return isAtEnd && !before.includes(OPEN) && !splitAtCode(`${before}.`).at(-1)?.isCode
}
