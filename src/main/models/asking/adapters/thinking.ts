import type { ChatRequest } from './types.ts'

const OPEN = '<think>'
const CLOSE = '</think>'

/**
 * Keeps a model's thinking apart from its answer. Some vendors send it by itself; many models that run on one's own
 * computer write it into the answer, between tags at its beginning.
 */
export function thinkingApart(onThinking: ChatRequest['onThinking']) {
  let state: 'beginning' | 'thinking' | 'gap' | 'answer' = 'beginning'
  let held = ''
  let isThinking = false

  function think(text: string): void {
    if (!text) return
    isThinking = true
    onThinking?.(text, false)
  }

  /** What the piece adds to the answer. */
  function take(piece: string): string {
    const text = state === 'answer' ? piece : sort(piece)
    if (text) endThinking()
    return text
  }

  function sort(piece: string): string {
    held += piece
    if (state === 'beginning') {
      const text = held.trimStart()
      if (text.length < OPEN.length && OPEN.startsWith(text)) return ''
      if (!text.startsWith(OPEN)) return answer()
      state = 'thinking'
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
