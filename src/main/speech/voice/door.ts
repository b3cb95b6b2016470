import type { ConversationPhase } from '../../../contract/index.ts'
import { asksToStop, isOnlyStop } from '../../../contract/words.ts'

/** The detector hears the shortest "no" for as long as this. Anything shorter is a noise. */
const MIN_UTTERANCE_MS = 190

/** How far a conversation has come that goes on without a button. */
export interface ConversationState {
  readonly phase: ConversationPhase
  /** The chief has been told something, and will answer it aloud. */
  readonly isReplyDue?: boolean
  /** The user has spoken into a reply. It goes on if they turn out to have said nothing, or if it was only its echo. */
  readonly isInterrupted?: boolean
  /** How many utterances are being turned into text. */
  readonly unread?: number
  /** What the user had said before they went on. The chief gets all of it at once. */
  readonly said?: string
}

export type ConversationEvent =
  | {
      readonly type:
        | 'doorOpen'
        | 'doorClose'
        | 'speechStart'
        | 'idleTimeout'
        | 'replyStart'
        | 'replyEnd'
        | 'cancelled'
    }
  | { readonly type: 'replyDue'; readonly isDue: boolean }
  /** `unread`: what was said couldn't be turned into text. `failed`: the microphone or its detector has stopped. */
  | { readonly type: 'unread' | 'failed'; readonly reason: string }
  | { readonly type: 'speechEnd'; readonly durationMs: number }
  | { readonly type: 'transcript'; readonly text: string }
  /** The user has called "Stop!" while the chief couldn't be interrupted. */
  | { readonly type: 'calledOut'; readonly text: string }

export type ConversationEffect =
  | { readonly kind: 'startCapture' | 'stopCapture' | 'discardCapture' | 'cancelSpeech' }
  | { readonly kind: 'say'; readonly text: string }
  /**
   * The user has said "Stop". `said` is what they had said before and wasn't sent yet; `word` goes to the chief if
   * it says more than that, or if there is nothing to stop.
   */
  | { readonly kind: 'stop'; readonly word: string; readonly said: string }
  /**
   * The conversation ends while the user's message is incomplete. What is known of it, `said`, is kept for them to
   * send.
   */
  | { readonly kind: 'keep'; readonly said: string; readonly reason: string }
  | { readonly kind: 'announce'; readonly reason: string }

type Next = readonly [ConversationState, ...ConversationEffect[]]

export const initialState: ConversationState = { phase: 'closed' }
const open: ConversationState = { phase: 'open' }
const discard = { kind: 'discardCapture' } as const

/** Whether the chief has to be silent: the user speaks, or it isn't known yet what they have said. */
export const hasToBeSilent = ({ phase, unread }: ConversationState): boolean =>
  phase === 'capturing' || Boolean(unread)

/** What follows from an event, and what has to be done for it. An event that doesn't fit changes nothing. */
export function reduce(state: ConversationState, event: ConversationEvent): Next {
  const { phase, isReplyDue, isInterrupted, unread = 0, said } = state
  switch (event.type) {
    case 'doorOpen':
      return phase === 'closed' ? [open] : [state]
    case 'doorClose':
      return phase === 'capturing' ? close(state, discard) : close(state)
    case 'unread':
      // The user is still speaking and isn't interrupted. The recording is tried again together with the rest.
      if (phase === 'capturing') return [state]
      return fail(state, event.reason)
    case 'failed':
      return fail(state, event.reason)
    case 'cancelled':
      return said ? [{ ...state, said: '' }] : [state]
    case 'idleTimeout':
      return phase === 'open' ? [initialState] : [state]
    case 'speechStart':
      if (phase === 'closed' || phase === 'capturing') return [state]
      // The user may also add something while the chief is thinking.
      return [
        { ...state, phase: 'capturing', isInterrupted: isInterrupted || phase === 'speaking' },
        { kind: 'startCapture' },
      ]
    case 'speechEnd':
      if (phase !== 'capturing') return [state]
      return event.durationMs < MIN_UTTERANCE_MS
        ? quiet(state, discard)
        : [{ ...state, phase: 'thinking', unread: unread + 1 }, { kind: 'stopCapture' }]
    case 'transcript': {
      if (unread === 0) return [state]
      const words = event.text.trim()
      // Within a longer message, "stop" can be any word: the user may have paused before "bus stop".
      if (said ? isOnlyStop(words) : asksToStop(words)) {
        return stopped({ ...state, unread: unread - 1 }, words)
      }
      const next = {
        ...state,
        unread: unread - 1,
        said: [said, words].filter(Boolean).join(' '),
      }
      return phase === 'capturing' ? [next] : quiet(next)
    }
    case 'calledOut':
      return phase === 'closed' ? [state] : stopped(state, event.text)
    case 'replyDue':
      if (phase === 'closed' || event.isDue === Boolean(isReplyDue)) return [state]
      return [{ ...state, phase: phase === 'open' ? 'thinking' : phase, isReplyDue: event.isDue }]
    case 'replyStart':
      // This can be the reply to a typed message, too. The microphone would take it for the user's words.
      return phase === 'thinking' || phase === 'open' ? [{ ...state, phase: 'speaking' }] : [state]
    case 'replyEnd':
      if (phase === 'closed' || phase === 'open') return [state]
      return phase === 'capturing'
        ? [{ ...state, isInterrupted: false }]
        : quiet({ ...state, isInterrupted: false })
  }
}

function close(state: ConversationState, ...effects: ConversationEffect[]): Next {
  if (state.phase === 'closed') return [state]
  if (state.phase === 'speaking' || state.isInterrupted) effects.push({ kind: 'cancelSpeech' })
  return [initialState, ...effects]
}

function fail(state: ConversationState, reason: string): Next {
  const { said = '' } = state
  const keep = { kind: 'keep', said, reason } as const
  const announce = { kind: 'announce', reason } as const
  return said || hasToBeSilent(state) ? close(state, announce, keep) : close(state, announce)
}

function stopped({ phase, isReplyDue, unread, said = '' }: ConversationState, word: string): Next {
  const next = { phase, isReplyDue, unread }
  const stop = { kind: 'stop', word, said } as const
  return phase === 'capturing' ? [next, stop] : quiet(next, stop)
}

/** What follows when nobody speaks any more. */
function quiet(state: ConversationState, ...effects: ConversationEffect[]): Next {
  const { isReplyDue, isInterrupted, unread, said } = state
  if (unread) return [{ ...state, phase: 'thinking' }, ...effects]
  if (said) return [{ phase: 'thinking', isReplyDue }, ...effects, { kind: 'say', text: said }]
  if (isInterrupted) return [{ phase: 'speaking', isReplyDue }, ...effects]
  return [isReplyDue ? { phase: 'thinking', isReplyDue } : open, ...effects]
}
