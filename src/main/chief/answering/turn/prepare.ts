import type { ChiefConfig, ChiefMessage } from '../../../../contract/index.ts'
import {
  isByStrangers,
  markedAsWorkOf,
  readIn,
  STRANGERS,
  withMarks,
  withoutMarks,
} from '../../../../contract/workOf.ts'
import { globalMemory } from '../../../agentWork/memoryManager/index.ts'
import { getChiefConfig } from '../../../frame/settings/index.ts'
import { CHIEF_NAME, DEFAULT_WS_ID } from '../../../frame/storage/index.ts'
import { firstPart, splitSentences, withEndMarker } from '../../../frame/text/index.ts'
import { type ChatMessage, keptFromSome } from '../../../models/asking/index.ts'
import { buildAgentContext, readAgentFileIfThere, userProfile } from '../../../records/agents/index.ts'
import {
  buildChiefSystemPrompt,
  getAwarenessFeed,
  historyForModel,
  isAboutSomethingIn,
} from '../prompt/index.ts'
import { heardBefore, isReportOfOutcome, strangersTexts } from './heard.ts'

/** How many stored messages the model reads again at least, and how many of them leave at once. */
const HISTORY = 20
const LEAVING = 10
/**
 * How many of a conversation's messages the model reads again. If one left with each that comes, a server on this computer
 * would have to read all others anew each time.
 */
export const howManyMessagesToRead = (count: number): number =>
  count < HISTORY ? count : HISTORY + (count % LEAVING)

/**
 * What a model that can't hold all is told of what the chief has noted about its user, in bytes, and of what that user has
 * written into its files.
 */
const SHORT_PROFILE = 2500
/** The same, one after the other, where that leaves no room for the user’s message: LM Studio loads models with 4,096 tokens. */
export const SHORTER_PROFILES: readonly number[] = [500, 0]
/** How much of the last reply is repeated. Its end has the question, and what there is to choose. */
const MOST_ANSWERED = 500
/** How earlier versions noted what was no reply at all. */
const ECHO = /^\s*\[(control plan|allowlist proposal):/i

/**
 * Stands for work that some provider may not read. The prompt has it for no model: each reply would have to be kept from
 * those providers then, whatever it is about, and one that takes over couldn't follow the conversation.
 */
const NOT_HERE = '(left out here; look it up if the user asks about it)'

/** Stands for what the user may not want to be said before others. */
const NOT_ALOUD = '(left out here, since others would hear it)'

const UNHEARD =
  '\n[The user was still speaking when your last reply came, and has heard nothing of it. Answer what they said before that reply together with this, in one reply. What you have done already isn’t done again.]'

/** The end of the reply that the user may be answering. */
export interface Answered {
  readonly text: string
  /** Whether strangers may have had a say in it. */
  readonly isByStrangers: boolean
}

/** A question of the chief's that the user hasn't agreed to. */
export interface Asked {
  readonly id: string
  readonly token: string
  /** How many messages have come since. */
  readonly since: number
}

/** A prompt, and the agents of whose work it tells. Every provider may read it. */
export interface Prompt {
  readonly text: string
  readonly workOf: readonly string[]
}

/** How the user's message has come, and who gets the answer. */
export interface Occasion {
  /**
   * What was just said where others hear the answer. Nothing about the user is told then, nor what was done for them, and
   * of agents' work only what was named.
   */
  readonly saidInRoom?: string | undefined
  /** Others than the user may have asked. No action is carried out then, whatever the settings say. */
  readonly isOnlyTalk?: boolean
  /** The user went on speaking before they had heard anything of the last reply. */
  readonly isUnheard?: boolean
}

/** All that the model is given, read at this moment. */
export function prepareTurn(
  chiefAgentId: string,
  userMessage: string,
  history: readonly ChiefMessage[],
  { saidInRoom, isOnlyTalk = false, isUnheard = false }: Occasion = {},
) {
  const isNamed = saidInRoom === undefined ? undefined : isAboutSomethingIn(saidInRoom)
  const mayBeHeard = (text: string) =>
    isNamed ? text.split('\n').filter(isNamed).join('\n') || NOT_ALOUD : text
  // Who asks for “Otto's task” would name each entry of this log.
  const ownMemory = isNamed ? '' : readAgentFileIfThere(chiefAgentId, 'Memory.md')
  const { agentName, personality, ...config } = orElse<
    Pick<ChiefConfig, 'agentName' | 'personality' | 'inAppControl'>
  >(getChiefConfig, {
    agentName: CHIEF_NAME,
    personality: 'warm',
    inAppControl: true,
  })
  const inAppControl = config.inAppControl && !isOnlyTalk
  const { anomalyFlags, ...feed } = getAwarenessFeed(DEFAULT_WS_ID)
  const awareness = {
    ...feed,
    anomalyFlags: anomalyFlags.filter(({ flaggedEntry }) => !isNamed || isNamed(flaggedEntry)),
  }
  /** Built once while the same may be told: a server on this computer reads anew what has changed. */
  const prompts = new Map<string, Prompt>()
  const promptNow = (isShort = false, profile = SHORT_PROFILE): Prompt => {
    // What strangers wrote isn't there for any model: each plain request would have to be judged then.
    const hidden = [...keptFromSome(), STRANGERS]
    const key = [isShort, profile, ...hidden].join()
    const known = prompts.get(key)
    if (known) return known
    const told = new Set<string>()
    const room = isShort ? profile : undefined
    const forAll = (text: string) => {
      for (const id of readIn(text, hidden)) told.add(id)
      return withoutMarks(text, hidden, NOT_HERE)
    }
    const text = buildChiefSystemPrompt({
      agentName,
      personality,
      globalMemory: orElse(() => forAll(mayBeHeard(globalMemory())), ''),
      awareness,
      userProfile: isNamed ? NOT_ALOUD : userProfile(chiefAgentId, room),
      // Who they may not write to, say, isn't for others either.
      ownFiles: isNamed ? '' : withMarks(ownFiles(chiefAgentId, room)),
      inAppControl,
      ownMemory,
      isShort,
      isNamed,
    })
    const prompt = { text: forAll(text), workOf: [...told] }
    prompts.set(key, prompt)
    return prompt
  }
  const messages = conversation(userMessage, history, isUnheard)
  return {
    promptNow,
    inAppControl,
    isOnlyTalk,
    messages,
    given: [promptNow().text, userMessage],
    givenBefore: messages.flatMap(({ role, content }) => (role === 'user' ? withoutMarks(content) : [])),
    heard: heardBefore(userMessage, history),
    asked: askedIn(history),
    answered: answeredIn(history),
  }
}

function ownFiles(chiefAgentId: string, room: number | undefined): string {
  const { fromFiles } = buildAgentContext(chiefAgentId, 'lead', null, room !== undefined)
  const { read } = new TextEncoder().encodeInto(fromFiles, new Uint8Array(room ?? 0))
  if (room === undefined || read === fromFiles.length) return fromFiles
  return withEndMarker(`${firstPart(fromFiles, read)}\n…[shortened]`)
}

/** The end of the last reply, and what couldn’t begin after it: by the reply alone, it would count as done. */
function answeredIn(history: readonly ChiefMessage[]): Answered | undefined {
  const last = history.findLastIndex(({ event }) => event?.type !== 'unbegun')
  const reply = endOf(history[last])
  // Who says yes to something else would agree to what strangers ask there. The reason can be a service's own words.
  const told = history.slice(last + 1).flatMap(({ event, workOf = '' }) => {
    if (event?.type !== 'unbegun' || isByStrangers(workOf)) return []
    const text = `[Not begun after all: ${event.what}]`
    return workOf ? markedAsWorkOf(workOf, text) : text
  })
  if (reply) told.unshift(reply.text)
  return told.length > 0 ? { isByStrangers: false, ...reply, text: told.join('\n') } : undefined
}

/** On a card, the question is the action's own name. */
function endOf(last: ChiefMessage | undefined): Answered | undefined {
  if (last?.role !== 'assistant') return undefined
  const { event, content, workOf = '' } = last
  if (event?.type === 'proposal') return { text: `${event.proposal.title}?`, isByStrangers: false }
  const isTheirs = isByStrangers(workOf) || strangersTexts(last).length > 0
  // What a task or an approved action reports is no question of the chief's.
  if (isTheirs && isReportOfOutcome(last)) return undefined
  const end = content.slice(-MOST_ANSWERED)
  const question = splitSentences(end).findLast(sentence => /[?？؟][\p{P}\s]*$/u.test(sentence))
  // Before the question, the reply may repeat what strangers order.
  if (!question && isTheirs) return undefined
  const text = question ? end.slice(end.lastIndexOf(question)) : end
  return { text: workOf ? markedAsWorkOf(workOf, text) : text, isByStrangers: isTheirs }
}

function conversation(
  userMessage: string,
  history: readonly ChiefMessage[],
  isUnheard: boolean,
): ChatMessage[] {
  const recent = history
    .filter((message, index, all) => !isRefusal(message) && !isRefusal(all[index + 1]))
    .filter(({ role, content }) => role === 'user' || !ECHO.test(content))
  const said = { id: '', sessionId: '', inputMode: 'text', role: 'user', content: userMessage } as const
  const messages = historyForModel([...recent, { ...said, createdAt: new Date().toISOString() }])
  const latest = messages.at(-1)
  if (latest && isUnheard) messages[messages.length - 1] = { ...latest, content: latest.content + UNHEARD }
  // Vendors refuse a conversation that the model begins.
  return messages.slice(messages.findIndex(({ role }) => role === 'user'))
}

/** The latest question about each thing, by its `sameAs`, unless something has come of it. */
function askedIn(history: readonly ChiefMessage[]): ReadonlyMap<string, Asked> {
  const asked = new Map<string, Asked>()
  for (const [index, { actions = [], event }] of history.entries()) {
    for (const { sameAs = '' } of actions) asked.delete(sameAs)
    if (event?.type === 'approved') {
      for (const [same, { id }] of asked) if (id === event.id) asked.delete(same)
    }
    if (event?.type !== 'proposal') continue
    const { id, token = '', sameAs = '' } = event.proposal
    // The latest question stands last.
    asked.delete(sameAs)
    asked.set(sameAs, { id, token, since: history.length - 1 - index })
  }
  return asked
}

/** The message before it was too long for the model, and would be again. */
const isRefusal = (message: ChiefMessage | undefined): boolean =>
  message?.event?.type === 'failure' && Boolean(message.event.isTooLong) && !message.actions

function orElse<T>(read: () => T, otherwise: T): T {
  try {
    return read()
  } catch {
    return otherwise
  }
}
