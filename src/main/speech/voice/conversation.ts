import type { ChiefState, ConversationPhase } from '../../../contract/index.ts'
import { handle, onReport, push } from '../../frame/messages/index.ts'
import {
  broadcastChiefState,
  sendOverlayEvent,
  setOverlayState,
  showMicrophone,
} from '../../frame/orb/index.ts'
import { getVoiceConfig } from '../../frame/settings/index.ts'
import { getMainWindow } from '../../frame/window/index.ts'
import {
  type ConversationEffect,
  type ConversationEvent,
  type ConversationState,
  hasToBeSilent,
  initialState,
  reduce,
} from './door.ts'
import { callIn, withoutEcho } from './echo.ts'
import {
  ECHO_LEARNED_MS,
  ECHO_NOTICED_MS,
  followSound,
  giveWay,
  holdSound,
  isAudible,
  isSpeaking,
  playbackGoesOn,
  recentlySpoken,
  silenceKaelo,
} from './replies.ts'

const WINDOW_IDLE_MS = 12_000
/** A radio in the room would keep a conversation open for ever. It closes at the first pause after this time. */
const LONG_MS = 30 * 60_000
/** If there is no pause, it closes in the middle of what is said. */
const LONGEST_MS = 35 * 60_000
const TOO_LONG =
  'The conversation has closed after half an hour, in case nobody is there any more. Begin another to go on.'

const PRESENCE: Readonly<Record<ConversationPhase, ChiefState>> = {
  closed: 'idle',
  open: 'engaged',
  capturing: 'engaged',
  thinking: 'thinking',
  speaking: 'speaking',
}

let state = initialState
/** Closes the conversation when nobody has said anything for a while. */
let timer: ReturnType<typeof setTimeout> | undefined
let openedAt = 0
let closing: ReturnType<typeof setTimeout> | undefined

/** Whether the user holds the button to talk, which has its own recording. */
let isTalkedTo = false

/**
 * Whether the microphone's echo cancellation has heard enough of the chief's voice to leave it out, since it was
 * opened.
 */
let knowsEcho = false
/** Since when the microphone hears the chief's voice; null while it doesn't. What it heard before is in `learnedMs`. */
let learnsSince: number | null = null
let learnedMs = 0
let learning: ReturnType<typeof setTimeout> | undefined

/** Whether the microphone has heard something as the chief began to speak: then it hears its whole replies. */
let hearsChief = false

/** Whether the chief says nothing for the moment, in the middle of its reply. */
let pauses = false

/**
 * What of the chief's reply can be among the user's words, since they began before its echo was known; null if nothing.
 * After a silence, the microphone didn't hear the chief, or at most its end.
 */
type Echo = 'reply' | 'end' | null
let echo: Echo = null
/** The same for each utterance that isn't text yet. Whoever goes on after a pause speaks while the chief is silent. */
let echoes: readonly Echo[] = []

let followers: readonly (() => void)[] = []

/** During a meeting, the microphone belongs to its transcript, and nothing is said to the chief. */
let isInMeeting = false

export const hearsMeeting = (): boolean => isInMeeting

/** A meeting takes the microphone, or gives it back. */
export function hearMeeting(isOn: boolean): void {
  dispatchToConversation({ type: 'doorClose' })
  // The room hears only answers to its own questions.
  silenceKaelo()
  isInMeeting = isOn
  showMicrophone('meeting', isOn)
  for (const follow of followers) follow()
}

export function whenPhaseChanges(follow: () => void): void {
  followers = [...followers, follow]
}

export const conversationPhase = (): ConversationPhase => state.phase

/** The main window hears and transcribes; what follows from that is decided here. */
export function registerConversationIpc(): void {
  handle('conversation:phase', conversationPhase)
  onReport('conversation:listens', () => {
    forgetEcho()
    tellDeaf()
    if (state.phase === 'open') awaitWords()
  })
  onReport('conversation:speechStart', () => {
    if (isDeaf() && !knowsEcho) {
      hearsChief ||= heardMs() < ECHO_NOTICED_MS
      echo ??= hearsChief ? 'reply' : 'end'
    }
    if (!isDeaf()) dispatchToConversation({ type: 'speechStart' })
  })
  onReport('conversation:speechEnd', durationMs => {
    const { unread = 0 } = state
    dispatchToConversation({ type: 'speechEnd', durationMs })
    if (state.unread && state.unread > unread) echoes = [...echoes, echo]
    echo = null
  })
  onReport('conversation:transcript', text => {
    const [among, ...others] = echoes
    echoes = others
    dispatchToConversation({
      type: 'transcript',
      text: among ? ownWords(text, recentlySpoken(), among === 'end') : text,
    })
  })
  onReport('conversation:aside', text => {
    const call = callIn(text, recentlySpoken())
    if (call) dispatchToConversation({ type: 'calledOut', text: call })
  })
  onReport('conversation:replyDue', isDue => dispatchToConversation({ type: 'replyDue', isDue }))
  onReport('conversation:replyStart', () => dispatchToConversation({ type: 'replyStart' }))
  onReport('conversation:replyEnd', () => {
    // The text is complete, but the user may still hear it. Then the reply ends with its sound.
    if (!isSpeaking()) dispatchToConversation({ type: 'replyEnd' })
  })
  onReport('conversation:unread', reason => dispatchToConversation({ type: 'unread', reason }))
  onReport('conversation:failed', reason => dispatchToConversation({ type: 'failed', reason }))
  onReport('conversation:doorClose', () => dispatchToConversation({ type: 'doorClose' }))
  followSound({
    begins() {
      pauses = false
      dispatchToConversation({ type: 'replyStart' })
    },
    ends: () => dispatchToConversation({ type: 'replyEnd' }),
  })
  onReport('overlay:ttsLevels', ({ active }) => {
    if (active) playbackGoesOn()
    pauses = !active
    learnEcho()
  })
}

const ownWords = (text: string, spoken: readonly string[], isOnlyEnd: boolean) =>
  callIn(text, spoken) ?? withoutEcho(text, spoken, isOnlyEnd)

export function dispatchToConversation(event: ConversationEvent): void {
  if (event.type === 'doorOpen') {
    if (isInMeeting) return
    // The microphone doesn't know its voice yet, and would take it for the user's.
    if (isAudible()) silenceKaelo()
  }
  const before = state
  const [next, ...effects] = reduce(before, event)
  state = next
  for (const effect of effects) perform(effect)
  holdSound(isTalkedTo || hasToBeSilent(state))
  if (before.phase === 'closed') openedAt = Date.now()
  if (isPause(state) && Date.now() - openedAt >= LONG_MS)
    dispatchToConversation({ type: 'failed', reason: TOO_LONG })
  if (next === before || state !== next) return
  clearTimeout(timer)
  // Not when the conversation has only just been opened: its detector is still being loaded then, and the page reports
  // once it hears.
  if (next.phase === 'open' && before.phase !== 'closed') awaitWords()
  if (before.phase === 'closed')
    closing = setTimeout(dispatchToConversation, LONGEST_MS, { type: 'failed', reason: TOO_LONG })
  if (next.phase === 'closed') clearTimeout(closing)
  if (next.phase !== before.phase) enter(next.phase)
}

/** Whether nobody speaks, and all that was said has been sent. */
const isPause = (now: ConversationState) =>
  (now.phase === 'open' || now.phase === 'thinking') && !hasToBeSilent(now)

function awaitWords(): void {
  clearTimeout(timer)
  timer = setTimeout(dispatchToConversation, WINDOW_IDLE_MS, { type: 'idleTimeout' })
}

/** While the user speaks with the button held, an open conversation hears nothing, and has to wait. */
export function pauseForTalk(isTalking: boolean): void {
  isTalkedTo = isTalking
  holdSound(isTalking || hasToBeSilent(state))
  if (state.phase !== 'open') return
  clearTimeout(timer)
  if (!isTalking) awaitWords()
}

function enter(phase: ConversationPhase): void {
  console.log(`[Conversation] ${phase}`)
  showMicrophone('conversation', phase !== 'closed')
  setOverlayState(PRESENCE[phase])
  broadcastChiefState(PRESENCE[phase], { context: 'conversation' })
  if (phase === 'open') push(getMainWindow(), 'conversation:opened')
  if (phase === 'closed') push(getMainWindow(), 'conversation:closed')
  if (phase === 'closed') forgetEcho()
  else learnEcho()
  tellDeaf()
  for (const follow of followers) follow()
}

/**
 * Whether the chief can't be interrupted now, since the microphone could be hearing its own voice. Only a "Stop!"
 * counts.
 */
const isDeaf = () => state.phase === 'speaking' && !(getVoiceConfig().bargeInEnabled && knowsEcho)

/** A microphone that has just been opened knows nothing of the chief's voice. */
function forgetEcho(): void {
  clearTimeout(learning)
  learnsSince = null
  learnedMs = 0
  knowsEcho = false
  hearsChief = false
  echo = null
  echoes = []
  learnEcho()
}

const heardMs = () => learnedMs + (learnsSince === null ? 0 : Date.now() - learnsSince)

/** The chief's voice is learned while it sounds. Short replies add up. */
function learnEcho(): void {
  const learns = state.phase === 'speaking' && !pauses && !knowsEcho
  if (learns === (learnsSince !== null)) return
  clearTimeout(learning)
  learnedMs = heardMs()
  learnsSince = learns ? Date.now() : null
  if (!learns) return
  learning = setTimeout(() => {
    knowsEcho = true
    learnEcho()
    tellDeaf()
  }, ECHO_LEARNED_MS - learnedMs)
}

const tellDeaf = () => push(getMainWindow(), 'conversation:deaf', isDeaf())

function perform(effect: ConversationEffect): void {
  const window = getMainWindow()
  if (effect.kind === 'cancelSpeech') silenceKaelo()
  else if (effect.kind === 'stop') {
    const { word, said } = effect
    push(window, 'conversation:stop', { word, said, wasHeard: silenceKaelo() })
  } else if (effect.kind === 'say')
    push(window, 'conversation:say', { text: effect.text, isUnheard: giveWay() })
  else if (effect.kind === 'keep')
    push(window, 'conversation:keep', { said: effect.said, reason: effect.reason })
  else if (effect.kind === 'announce') announce(effect.reason)
  else push(window, `conversation:${effect.kind}`)
}

function announce(reason: string): void {
  push(getMainWindow(), 'conversation:announce', { reason })
  sendOverlayEvent('chief:notice', reason)
}
