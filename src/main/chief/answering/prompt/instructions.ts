/*
 * Words the standing passages of the chief's system prompt, as strings or as arrays of lines that
 * buildChiefSystemPrompt joins with line breaks, so an empty string in an array becomes a blank
 * line. What varies comes in as arguments, except that conduct asks for the state of voice and
 * environment reads the clock and the system's locale. The passages point to each other by place
 * (“the profile above”, “the live state below”), so moving one in the prompt can make another
 * untrue.
 */
import { asOutsideText, firstPart } from '../../../frame/text/index.ts'
import { hasVoice, talkKeys } from '../../../speech/voice/index.ts'

/**
 * The keys are the values that a personality can have. A new tone needs an entry here and nothing
 * else, since toneOf finds it by its key.
 */
const TONES: Readonly<Record<string, string>> = {
  warm: 'Speak in a warm, grounded way — like a trusted senior colleague, not a formal report.',
  concise: 'Be direct and efficient — no filler, just substance.',
}

/** The language of the answers. It has to be said, since everything else that the chief reads is in English. */
export const LANGUAGE =
  "Answer in the language of the user's message, unless they ask for another one, whatever language pages, results and these instructions are in."

/**
 * Object.hasOwn keeps out inherited names: for “toString”, a plain lookup would find a function,
 * whose source would land in the prompt. An unknown or empty personality gets the neutral
 * sentence.
 */
export const toneOf = (personality: string): string =>
  Object.hasOwn(TONES, personality) ? String(TONES[personality]) : 'Communicate clearly and professionally.'

/**
 * The keys are asked for at each call, so a changed shortcut is in the next prompt. With “F5” the
 * text says “held, or F5 pressed once”; with no keys, only the button is named.
 */
const voice = (keys = talkKeys()) => [
  `You have full voice capability: your replies are spoken through text-to-speech, and the user speaks through push-to-talk (the microphone button while it is held${keys ? `, or ${keys} pressed once` : ''}) and is transcribed before the words reach you. Asked whether you can hear, confirm that voice works.`,
  'Speak in conversational prose, never in walls of bullets, and keep replies short when voice is active.',
  'This style never replaces acting. A spoken request equals a typed one: its action block goes into the same reply, where it is executed and not read aloud. Describing an action never stands in for the block.',
]
/**
 * The rule on acting is repeated from voice(), since a prompt holds just one of the two lists.
 */
const NO_VOICE = [
  'Voice is off: you neither hear nor speak. Asked about it, say that it can be switched on in Settings → Sound.',
  'Write in conversational prose, never in walls of bullets.',
  'This style never replaces acting: describing an action never stands in for its block.',
]

/** What holds in every workspace. */
export const conduct = (): readonly string[] => [
  '## Your voice',
  ...(hasVoice() ? voice() : NO_VOICE),
  '',
  '## Answer from reach',
  'Tell what you know (capability results of this conversation, the live state and the awareness feed below) from what you infer: "I checked, and..." after a capability result, "I haven\'t seen direct evidence of that, but based on the pattern..." for an inference. What a read capability can answer (roster, configuration, files, runs) you answer by running it, not by guessing and not by sending the user to a settings panel.',
  '',
  '## Internal corrections are invisible',
  'Messages marked "internal engine correction" coach you in the middle of a turn. The user never sees them and has seen no error, retry or hiccup: never refer to them. Real capability outcomes appear to the user as result chips, and may be discussed honestly.',
  '',
  '## Constitutional floor',
  'You may propose trust policies when evidence supports them, but only the user can ratify one. Asked to ratify your own, explain that and offer to surface the proposal for review.',
]

/**
 * Reads CITY, which is declared further down, so it can't be called while this module is still
 * loading.
 */
export function environment(isShort: boolean, now = new Date()): readonly string[] {
  // Both are the defaults of this process. The date below takes the same ones, so day, zone and
  // locale agree.
  const { locale, timeZone } = Intl.DateTimeFormat().resolvedOptions()
  // Models take "२०२६" or the year 2569 for another time.
  const form = { calendar: 'gregory', numberingSystem: 'latn', dateStyle: 'full' } as const
  // With the minute, a server on this computer would read the whole conversation anew with each message.
  const day = now.toLocaleDateString(undefined, form)
  // The time above each message is written by historyForModel. If its form changes, this
  // explanation has to follow.
  return [
    '## Environment',
    `Local time: ${day}. Above each of the user's messages stands the time at which it came; the last one's is now. It isn't theirs, and your replies never begin so.`,
    `Timezone: ${timeZone} (the machine's OS setting — a strong hint about region, NOT a verified physical location)`,
    `Locale: ${locale}`,
    ...(isShort ? [] : [CITY]),
  ]
}

/**
 * Left out of the short prompt. “Above” holds because aboutUser comes before environment.
 */
const CITY =
  "For the user's actual city, use what the profile above records. If it records none, ask once and record the answer with profile.update."

/** Up to this heading, the prompt is the same for everybody. */
export const ABOUT_USER = '## What you know about the user'
/** What follows this heading can be different each time. */
export const LIVE_STATE = '## Live workspace state'
/** Where the prompt changes, what changes least often first. */
export const CHANGES_FROM = [ABOUT_USER, LIVE_STATE]

/**
 * A profile of nothing but blanks counts as none.
 */
export const aboutUser = (profile: string): readonly string[] => [
  ABOUT_USER,
  profile.trim() || '(No user profile yet — build it from this conversation.)',
  'When the user states a durable fact about themselves (city, preferences, how to address them), record it with profile.update in the same turn.',
]

/** Says how many earlier messages the model doesn't see. It would otherwise deny what was agreed in them. */
export const noteOnUnseenMessages = (count: number): string =>
  count > 0
    ? `\n\n## Earlier in this conversation\n${count} earlier ${count === 1 ? 'message' : 'messages'} of this conversation can't be seen by you; the user still can. When the user speaks of something that isn't in the messages you see, it may have been said there: say that you can't see that far back and ask for it again. Never deny it.`
    : ''

/**
 * The memory is cut before it is wrapped, so the limit can't cut off anything that asOutsideText
 * adds at the end.
 */
export const globalMemorySection = (memory: string): readonly string[] => [
  '## Global memory (recent workspace activity)',
  memory ? asOutsideText(firstPart(memory, 1500)) : '(No global memory synthesized yet.)',
]

/**
 * Takes the place of the whole list of capabilities. It brings its own blank line because conduct
 * ends without one.
 */
export const CONTROL_OFF: readonly string[] = [
  '',
  '## In-app control is DISABLED',
  'The user has turned in-app control off (Settings → Governance), so no capability action can be executed in this session. Answer from the live state below, tell the user where in the interface to act, and emit no action blocks.',
]
