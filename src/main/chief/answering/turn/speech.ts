import type { ChiefLive } from '../../../../contract/index.ts'
import { broadcastToRenderer } from '../../../frame/messages/index.ts'
import { sanitizeForDisplay } from '../screening/index.ts'

export type Speech = ReturnType<typeof startSpeech>

/** A text up to this length is a remark. A longer one is an answer of its own. */
const REMARK = 300

/**
 * What a turn says: to every window as it is written, and again as prose once it stands. Nothing that the user may be
 * reading is taken away, unless there is more in its place. `screen` has the last word on what stands, and `whose` names
 * the agents whose work it may quote.
 */
export function startSpeech(
  sessionId: string,
  turnId: string,
  live: Pick<ChiefLive, 'text'>,
  screen = (text: string) => text,
  whose = () => '',
) {
  const standing: string[] = []
  /** The text of the reply that is shown now. */
  let seen = ''
  /** The reply that is being written, and the same as it may be shown. */
  let draft = ''
  let screened = ''
  /** The answer that stays, although the model was asked to correct it. */
  let kept = ''
  /** How much has to be written before it replaces the text that is shown. */
  let enough = 0

  function send(text: string, reset?: true): void {
    const workOf = whose()
    broadcastToRenderer('chief:delta', { sessionId, turnId, text, workOf, ...(reset && { reset }) })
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

  /** Whether a corrected reply says something new. Models often repeat the whole answer, and shorter. */
  const isNews = (text: string) =>
    !standing.includes(text) &&
    (!kept || (!kept.includes(text) && (text.length <= REMARK || text.length > kept.length)))

  /** `quoted` are agents whose work stands in this text, whatever the model has read. */
  function speak(text: string, quoted = ''): void {
    if (!text) return
    const workOf = [whose(), quoted].filter(Boolean).join(' ')
    broadcastToRenderer('chief:prose', { sessionId, turnId, text, workOf })
  }

  function add(words: string): string {
    const text = screen(sanitizeForDisplay(words))
    seen = ''
    draft = ''
    screened = ''
    if (text && isNews(text)) {
      standing.push(text)
      speak(text)
    }
    show()
    return text
  }

  return {
    /** Answers everything that the user has read. */
    told,
    speak,
    /** Shows the next piece of a reply. */
    write(text: string): void {
      const isShown = draft !== '' && seen === screened
      draft += text
      // Nobody can press a link before its end, and from then on it may hide nothing.
      const endsLink = text.includes(')') && draft.includes('](')
      screened = endsLink ? screen(draft) : screened + text
      if (draft.length <= enough) return
      seen = screened
      if (!isShown || endsLink) {
        show()
        return
      }
      live.text += text
      send(text)
    },
    /** Called when another provider writes the reply again. */
    startAgain(): void {
      enough = Math.max(enough, seen.length)
      draft = ''
      screened = ''
    },
    /** Adds text before an action, or at the end of the turn. */
    say(words: string): void {
      add(words)
      kept = ''
      enough = 0
    },
    /** Keeps a reply that is going to be corrected, since the user has read it. */
    keep(words: string): void {
      const text = add(words)
      if (text.length > kept.length) kept = text
      enough = kept.length
    },
  }
}
