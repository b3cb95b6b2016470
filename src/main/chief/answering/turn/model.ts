import { firstPart } from '../../../frame/text/index.ts'
import {
  type CallOptions,
  type ChatMessage,
  callWithFailover,
  type EarlyEnd,
  type ModelRequest,
} from '../../../models/asking/index.ts'
import { sendOverlayEvent } from '../../../speech/voice/index.ts'
import { CHANGES_FROM } from '../prompt/index.ts'
import { createReplyFilter, withoutTagFragment } from '../screening/index.ts'

/** A reply can hand on a text of two pages. */
const REPLY_TOKENS = 2800
const JUDGEMENT_TOKENS = 1200
/**
 * The longest reply that is accepted. No answer within the token limit is nearly as long, but some servers ignore that.
 */
const MAX_LENGTH = 100_000

const TIME_ABOVE = /^(\[\d\d:\d\d\])\s*\n\s*/
/** Before it can stand what the user has read beside the last reply, and the day. */
const ABOVE = /^(?:\[capability_result\] beside .*\n)?(?:\[\w+, .*\]\n)?(\[\d\d:\d\d\])\n/
const MAY_BE_TIME = /^\[[\d:]{0,5}\]?\s*$/
const TIME_IN_ACTION = /"(\[\d\d:\d\d\])\\n/g

/**
 * The times above the user's messages. Small models put one above their replies, too, or take it along with the user's words
 * into an action. Any other time is a part of the text.
 */
const timesAbove = (messages: readonly ChatMessage[]): readonly string[] =>
  messages.flatMap(({ role, content }) => (role === 'user' && ABOVE.exec(content)?.[1]) || [])

export function withoutTimesAbove(reply: string, messages: readonly ChatMessage[]): string {
  const times = timesAbove(messages)
  return reply.replace(TIME_IN_ACTION, (all, time: string) => (times.includes(time) ? '"' : all))
}

interface Listener extends Pick<CallOptions, 'staysLocal'> {
  /** Receives the next piece that may be shown. */
  readonly onText?: (text: string) => void
  /** Called when the answer has broken off, and another provider begins anew. */
  readonly onNewAnswer?: () => void
  readonly onConsent?: CallOptions['onConsent']
  /** Whether the user is asked before a paid provider takes over from a local one. True when absent. */
  readonly checkMaterialChange?: boolean
  /** What to ask where the model can't hold it all. Only where there is nothing shorter, another one may take over. */
  readonly shorten?: CallOptions['shorten']
  readonly signal?: AbortSignal
  /** Why the answer is waited for; null when it goes on. */
  readonly onWait?: (why: string | null) => void
  /** The vendor has searched the web for the reply, and found these pages. */
  readonly onSearched?: ModelRequest['onSearched']
}

export interface Reply {
  readonly reply: string
  /** Why the reply is incomplete; null if it isn't. */
  readonly cutOff: EarlyEnd | null
}

/** What is judged stands last. What was said before it is only there so that a server on this computer needn't read it anew. */
const shortenJudgement: CallOptions['shorten'] = ({ messages, ...request }) =>
  messages.length > 3 ? { ...request, messages: messages.slice(-3) } : undefined

/** The model's own judgement. Undefined if it fails, or answers neither yes nor no. */
export async function saysYes(
  messages: readonly ChatMessage[],
  options: Pick<CallOptions, 'providerId' | 'promptFor' | 'signal'>,
): Promise<boolean | undefined> {
  const request = { messages, maxTokens: JUDGEMENT_TOKENS, changesFrom: CHANGES_FROM }
  // Where nobody can judge at once, the user decides, and no other provider is asked for it.
  const asking = {
    caller: 'chief',
    agent: null,
    checkMaterialChange: false,
    canShorten: true,
    shorten: shortenJudgement,
    ...options,
  }
  let answer = ''
  const onNewAnswer = () => {
    answer = ''
  }
  try {
    for await (const piece of callWithFailover('tools', request, { ...asking, onNewAnswer })) {
      answer += piece
      // The first word is enough, and small models often go on.
      if (/\p{L}\P{L}/u.test(answer)) break
    }
  } catch (error) {
    options.signal?.throwIfAborted()
    console.warn('[Chief] the model can’t judge:', error)
  }
  const [word = ''] = /\p{L}+/u.exec(answer.toLowerCase()) ?? []
  return word === 'yes' || (word === 'no' ? false : undefined)
}

/** Asks the model for one reply, and answers it whole. */
export async function callChiefModel(
  promptFor: NonNullable<CallOptions['promptFor']>,
  messages: readonly ChatMessage[],
  { onText, onNewAnswer, onSearched, ...listener }: Listener = {},
): Promise<Reply> {
  let reply = ''
  let beginning = ''
  const times = timesAbove(messages)
  let screen = createReplyFilter()
  let cutOff: EarlyEnd | null = null
  const onCutOff = (_limit: number, why: EarlyEnd) => {
    cutOff = why
  }
  const show = (text: string) => {
    if (text) onText?.(text)
  }
  const begin = (piece: string) => {
    beginning = (beginning + piece).trimStart()
    if (MAY_BE_TIME.test(beginning)) return ''
    return beginning.replace(TIME_ABOVE, (all, time: string) => (times.includes(time) ? '' : all))
  }
  const startAgain = () => {
    reply = ''
    beginning = ''
    screen = createReplyFilter()
    onNewAnswer?.()
  }

  const request = {
    messages,
    maxTokens: REPLY_TOKENS,
    // With more, an ordinary conversation would have a model on this computer loaded anew for each judgement.
    roomTokens: JUDGEMENT_TOKENS,
    onCutOff,
    onSearched,
    readsCalls: true,
    changesFrom: CHANGES_FROM,
  }
  const options = { ...listener, caller: 'chief', agent: null, promptFor, onNewAnswer: startAgain }
  for await (const piece of callWithFailover('tools', request, options)) {
    sendOverlayEvent('chief:pulse', { rate: 0.7 })
    const text = reply ? piece : begin(piece)
    const room = MAX_LENGTH - reply.length
    const next = text.length > room ? firstPart(text, room) : text
    reply += next
    show(screen.take(next))
    if (text.length > room) {
      cutOff = 'length'
      break
    }
  }
  if (!reply) show(screen.take(beginning))
  show(screen.end())
  const whole = (reply || beginning).trim()
  return { reply: cutOff ? withoutTagFragment(whole) : whole, cutOff }
}
