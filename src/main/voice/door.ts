import type { ConversationPhase } from '../../contract/index.ts'

/** Shorter sounds are no words. */
const MIN_UTTERANCE_MS = 400

/** A conversation without a button, as far as it has come. */
export interface ConversationState {
  readonly phase: ConversationPhase
  /** The user speaks during a reply, not yet for long enough to end it. */
  readonly bargeInArmed?: boolean
  /** What is being said has cut a reply short, and may be its echo. */
  readonly viaBargeIn?: boolean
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
        | 'bargeInSustained'
    }
  | { readonly type: 'failed'; readonly reason: string }
  | { readonly type: 'speechEnd'; readonly durationMs: number }
  | { readonly type: 'transcript'; readonly text: string; readonly selfEcho: boolean }

export type ConversationEffect =
  | { readonly kind: 'startCapture' | 'stopCapture' | 'discardCapture' | 'cancelSpeech' }
  | { readonly kind: 'say'; readonly text: string }
  | { readonly kind: 'announce'; readonly reason: string }

type Next = readonly [ConversationState, ...ConversationEffect[]]

export const initialState: ConversationState = { phase: 'closed' }
const open: ConversationState = { phase: 'open' }
const discard = { kind: 'discardCapture' } as const

/** What follows from an event, and what has to be done for it. An event that doesn't fit changes nothing. */
export function reduce(state: ConversationState, event: ConversationEvent): Next {
  const { phase, bargeInArmed, viaBargeIn } = state
  switch (event.type) {
    case 'doorOpen':
      return phase === 'closed' ? [open] : [state]
    case 'doorClose':
    case 'failed': {
      if (phase === 'closed') return [state]
      const effects: ConversationEffect[] = phase === 'capturing' || bargeInArmed ? [discard] : []
      if (phase === 'speaking') effects.push({ kind: 'cancelSpeech' })
      if (event.type === 'failed') effects.push({ kind: 'announce', reason: event.reason })
      return [initialState, ...effects]
    }
    case 'idleTimeout':
      return phase === 'open' ? [initialState] : [state]
    case 'speechStart':
      if (phase === 'open') return [{ phase: 'capturing' }, { kind: 'startCapture' }]
      return phase === 'speaking' && !bargeInArmed
        ? [{ phase, bargeInArmed: true }, { kind: 'startCapture' }]
        : [state]
    case 'speechEnd':
      if (phase === 'speaking' && bargeInArmed) return [{ phase }, discard]
      if (phase !== 'capturing') return [state]
      return event.durationMs < MIN_UTTERANCE_MS
        ? [open, discard]
        : [{ phase: 'thinking', viaBargeIn }, { kind: 'stopCapture' }]
    case 'transcript': {
      if (phase !== 'thinking') return [state]
      const text = event.text.trim()
      return text && !event.selfEcho ? [state, { kind: 'say', text }] : [open]
    }
    case 'replyStart':
      // Also the reply to a typed message, which the microphone would take for the user's words.
      return phase === 'thinking' || phase === 'open' ? [{ phase: 'speaking' }] : [state]
    case 'replyEnd':
      if (phase !== 'speaking') return [state]
      return [bargeInArmed ? { phase: 'capturing' } : open]
    case 'bargeInSustained':
      return phase === 'speaking' && bargeInArmed
        ? [{ phase: 'capturing', viaBargeIn: true }, { kind: 'cancelSpeech' }]
        : [state]
  }
}

const ECHO_MAX_WORDS = 4
const NEVER_ECHO = ['yes', 'no', 'stop', 'okay', 'ok', 'cancel', 'wait']

const normalize = (text: string) =>
  text
    .toLowerCase()
    .replace(/[^a-z0-9\s]/g, ' ')
    .replace(/\s+/g, ' ')
    .trim()

/** Whether a few words that have cut a reply short are only a piece of it, as the microphone heard it. */
export function isLikelySelfEcho(transcript: string, recentlySpoken: readonly string[]): boolean {
  const words = normalize(transcript)
  if (!words || NEVER_ECHO.includes(words) || words.split(' ').length > ECHO_MAX_WORDS) return false
  return recentlySpoken.some(text => normalize(text).includes(words))
}
