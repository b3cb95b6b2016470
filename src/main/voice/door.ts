import type { ConversationPhase } from '../../contract/index.ts'

/** Shorter sounds are no words. */
const MIN_UTTERANCE_MS = 400

/** A conversation without a button, as far as it has come. */
export interface ConversationState {
  readonly phase: ConversationPhase
  /** The user speaks during a reply, not yet for long enough to end it. */
  readonly bargeInArmed?: boolean
  /** The chief has been told something, and will answer it aloud. */
  readonly isReplyDue?: boolean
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
  | { readonly type: 'replyDue'; readonly isDue: boolean }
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
  const { phase, bargeInArmed, isReplyDue, viaBargeIn } = state
  /** What goes on when nobody speaks. */
  const waiting: ConversationState = isReplyDue ? { phase: 'thinking', isReplyDue } : open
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
      // Whoever adds something while the chief thinks is heard, too.
      if (phase === 'open' || phase === 'thinking') {
        return [{ ...state, phase: 'capturing' }, { kind: 'startCapture' }]
      }
      return phase === 'speaking' && !bargeInArmed
        ? [{ ...state, bargeInArmed: true }, { kind: 'startCapture' }]
        : [state]
    case 'speechEnd':
      if (phase === 'speaking' && bargeInArmed) return [{ phase, isReplyDue }, discard]
      if (phase !== 'capturing') return [state]
      return event.durationMs < MIN_UTTERANCE_MS
        ? [waiting, discard]
        : [{ phase: 'thinking', isReplyDue, viaBargeIn }, { kind: 'stopCapture' }]
    case 'transcript': {
      if (phase === 'closed') return [state]
      const text = event.text.trim()
      if (!text || event.selfEcho) return [phase === 'thinking' ? waiting : state]
      // Much can have happened since it was said.
      const next = phase === 'open' ? 'thinking' : phase
      return [
        { phase: next, bargeInArmed, isReplyDue },
        { kind: 'say', text },
      ]
    }
    case 'replyDue':
      if (phase === 'closed' || event.isDue === Boolean(isReplyDue)) return [state]
      return [{ ...state, phase: phase === 'open' ? 'thinking' : phase, isReplyDue: event.isDue }]
    case 'replyStart':
      // Also the reply to a typed message, which the microphone would take for the user's words.
      return phase === 'thinking' || phase === 'open' ? [{ phase: 'speaking', isReplyDue }] : [state]
    case 'replyEnd':
      if (phase === 'speaking') return [bargeInArmed ? { phase: 'capturing', isReplyDue } : waiting]
      // Nothing of it could be heard.
      return [phase === 'thinking' ? waiting : state]
    case 'bargeInSustained':
      return phase === 'speaking' && bargeInArmed
        ? [{ phase: 'capturing', isReplyDue, viaBargeIn: true }, { kind: 'cancelSpeech' }]
        : [state]
  }
}

const ECHO_MAX_WORDS = 4
const NEVER_ECHO = [
  'yes',
  'no',
  'stop',
  'okay',
  'ok',
  'cancel',
  'wait',
  ...['ja', 'nein', 'stopp', 'halt', 'warte', 'warten', 'moment'],
  ...['sí', 'si', 'para', 'alto', 'espera', 'oui', 'non', 'arrête', 'attends', 'basta', 'aspetta'],
]

/** Some scripts write no white space between words. */
const words = new Intl.Segmenter(undefined, { granularity: 'word' })

const wordsOf = (text: string): string[] =>
  [...words.segment(text.normalize('NFC').toLowerCase())].flatMap(({ segment, isWordLike }) =>
    isWordLike ? segment : [],
  )

/** Whether a few words that have cut a reply short are only a piece of it, as the microphone heard it. */
export function isLikelySelfEcho(transcript: string, recentlySpoken: readonly string[]): boolean {
  const heard = wordsOf(transcript)
  const [first = ''] = heard
  if (heard.length === 0 || heard.length > ECHO_MAX_WORDS) return false
  if (heard.length === 1 && NEVER_ECHO.includes(first)) return false
  const piece = ` ${heard.join(' ')} `
  return recentlySpoken.some(text => ` ${wordsOf(text).join(' ')} `.includes(piece))
}
