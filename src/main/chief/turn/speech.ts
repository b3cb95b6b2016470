import { broadcastToRenderer } from '../../messages/index.ts'
import { sanitizeForDisplay } from '../screening/index.ts'

export type Speech = ReturnType<typeof startSpeech>

/** What a turn says: to every window as it is written, and again as prose once it stands. */
export function startSpeech(sessionId: string, turnId: string) {
  const narrations: string[] = []
  let draft = ''
  let isEmpty = true

  const show = (text: string) => {
    broadcastToRenderer('chief:delta', { sessionId, turnId, text })
    isEmpty = false
  }

  function commit(text: string): void {
    const prose = sanitizeForDisplay(text)
    if (prose) broadcastToRenderer('chief:prose', { sessionId, turnId, text: prose })
  }

  return {
    /** What was said before each action. */
    narrations: narrations as readonly string[],
    /** What has been shown of the reply that is being written. */
    draft: () => draft,
    /** A reply begins. */
    begin(): void {
      draft = ''
    },
    /** Shows the next piece of it. */
    write(text: string): void {
      show(draft || isEmpty ? text : `\n\n${text}`)
      draft += text
    },
    /** Takes the reply back that was being written; what was said before stays. */
    withdraw(): void {
      broadcastToRenderer('chief:delta', { sessionId, turnId, text: '', reset: true })
      isEmpty = true
      draft = ''
      if (narrations.length > 0) show(narrations.join('\n\n'))
    },
    commit,
    /** Says what precedes an action. */
    narrate(text: string): void {
      const narration = sanitizeForDisplay(text)
      if (!narration) return
      narrations.push(narration)
      commit(narration)
    },
  }
}
