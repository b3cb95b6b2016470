import type { ChiefLive } from '../../../contract/index.ts'
import { broadcastToRenderer } from '../../messages/index.ts'
import { sanitizeForDisplay } from '../screening/index.ts'

export type Speech = ReturnType<typeof startSpeech>

/** Anything longer is an answer of its own. */
const REMARK = 300

/**
 * What a turn says: to every window as it is written, and again as prose once it stands. Nothing that the user may be
 * reading is taken away, unless there is more in its place.
 */
export function startSpeech(sessionId: string, turnId: string, live: Pick<ChiefLive, 'text'>) {
  const standing: string[] = []
  /** What is on screen below it. */
  let seen = ''
  /** The reply that is being written. */
  let draft = ''
  /** The answer that stands although the model was asked to correct it. */
  let kept = ''
  /** As much has to be written before it is shown. */
  let enough = 0

  function send(text: string, reset?: true): void {
    broadcastToRenderer('chief:delta', { sessionId, turnId, text, ...(reset && { reset }) })
  }

  const told = () => [...standing, seen].filter(Boolean).join('\n\n')

  function show(): void {
    const text = told()
    const isMore = text.startsWith(live.text)
    if (!isMore) send('', true)
    const rest = isMore ? text.slice(live.text.length) : text
    if (rest) send(rest)
    live.text = text
  }

  /** Asked to correct a reply, models often give the whole again, and shorter. */
  const isNews = (text: string) =>
    !kept || (!kept.includes(text) && (text.length <= REMARK || text.length > kept.length))

  function speak(text: string): void {
    if (!text) return
    broadcastToRenderer('chief:prose', { sessionId, turnId, text })
  }

  function add(words: string): string {
    const text = sanitizeForDisplay(words)
    seen = ''
    draft = ''
    if (text && isNews(text)) {
      standing.push(text)
      speak(text)
    }
    show()
    return text
  }

  return {
    /** All that the user has read. */
    told,
    speak,
    isNews: (words: string) => isNews(sanitizeForDisplay(words)),
    /** Shows the next piece of a reply. */
    write(text: string): void {
      const isShown = draft !== '' && seen === draft
      draft += text
      if (draft.length <= enough) return
      seen = draft
      if (!isShown) {
        show()
        return
      }
      live.text += text
      send(text)
    },
    /** The reply that was being written is given anew, by somebody else. */
    startAgain(): void {
      enough = Math.max(enough, seen.length)
      draft = ''
    },
    /** Says what precedes an action, or ends the turn. */
    say(words: string): void {
      add(words)
      kept = ''
      enough = 0
    },
    /** Says what is to be corrected: the user has read it. */
    keep(words: string): void {
      const text = add(words)
      if (text.length > kept.length) kept = text
      enough = kept.length
    },
  }
}
