import type { CallToStop, ChiefAnswer } from '../../../../../contract/index.ts'
import { asksToStop, isOnlyStop } from '../../../../../contract/words.ts'
import { entryOf, type Said, saidIn } from '../../../../shared/conversation/entry.ts'
import { messageOf } from '../../../../shared/index.ts'
import { tooLongFor } from '../../../lib/longText.ts'
import { answerAloud, answerNothing, endReading, hush, readAloud, takeUnheard } from '../../voice/aloud.ts'
import { dropTalk } from '../../voice/pushToTalk.ts'
import { startScreenTask } from '../screenTask/start.ts'
import {
  addEntry,
  beginReply,
  conversations,
  drafts,
  endReply,
  joined,
  newConversation,
  underWayIn,
} from './conversations.ts'
import { forgetEarlier } from './history.ts'

/** Turns whose answer comes to this page by itself, or has come already. */
export const answeredTurns = new Set<string>()

/** Takes what the user writes. */
export function takeWritten(id: string, text: string): void {
  const notice = tooLongFor('a message', text)
  conversations.change(id, last => (last.notice === notice ? last : { ...last, notice }))
  if (!notice) drafts.set(id, text)
}

/** Sends what is in the conversation's field, at once or when the reply under way has ended. */
export async function sendDraft(id: string): Promise<void> {
  const draft = drafts.get(id) ?? ''
  if (!draft.trim()) return
  drafts.set(id, '')
  if (!(await isSettledByStop(id, draft))) await sendText(id, draft)
}

/** Sends a message, at once or when the reply under way has ended; what is in the field stays there. */
export async function sendText(id: string, text: string): Promise<void> {
  conversations.change(id, last => ({ ...last, next: joined(last.next, text) }))
  await sendNext(id)
}

/** Takes what the user has said aloud. */
export async function takeSpoken(id: string, text: string, isUnheard?: boolean): Promise<void> {
  if (await isSettledByStop(id, text)) return
  answerAloud(id, isUnheard)
  await sendText(id, text)
}

/**
 * Takes a "Stop" that was said in an open voice conversation. What the user had said before it is put into the field.
 */
export async function hearStop(id: string, { word, said, wasHeard }: CallToStop): Promise<void> {
  if (said) drafts.set(id, joined(drafts.get(id), said))
  const hasEnded = await callOff(id, wasHeard)
  if (said || (hasEnded && isOnlyStop(word))) return
  answerAloud(id)
  await sendText(id, word)
}

/**
 * Ends what is under way if the user asks for that. "Stop!" alone is settled by that. What says more goes to the chief,
 * too, and so does each "Stop!" with nothing to stop.
 */
const isSettledByStop = async (id: string, text: string): Promise<boolean> =>
  asksToStop(text) && (await callOff(id)) && isOnlyStop(text)

/**
 * Ends all that is under way, whichever conversation has begun it. What waits to be sent is in the field again. Answers
 * whether there was anything.
 */
async function callOff(id: string, wasHeard?: boolean): Promise<boolean> {
  const unsent = conversations.ids().filter(each => conversations.get(each)?.next)
  for (const each of unsent) takeBackNext(each)
  const { hasEnded, told } = await window.tavik.chief.callOff(id, wasHeard)
  if (told) addEntry(id, entryOf(told))
  return hasEnded || unsent.length > 0
}

export async function sendNext(id: string): Promise<void> {
  const { next, turns } = conversations.get(id) ?? newConversation
  if (next === null || turns.length > 0) return
  conversations.change(id, last => ({ ...last, next: null }))
  await say(id, next)
}

/** What waits to be sent is in the field again, before whatever has been written there since. */
export function takeBackNext(id: string): void {
  const { next } = conversations.get(id) ?? newConversation
  if (next === null) return
  answerNothing(id)
  conversations.change(id, last => ({ ...last, next: null }))
  drafts.set(id, joined(next, drafts.get(id)))
}

/** Asks again for an answer that was lost, or that failed. */
export async function sendAgain(id: string): Promise<void> {
  const { entries, turns } = conversations.get(id) ?? newConversation
  const said = entries.findLast(({ by }) => by === 'user')
  if (said && turns.length === 0) await say(id, said.text, said === entries.at(-1))
}

async function say(id: string, text: string, isAgain = false): Promise<void> {
  const turnId = crypto.randomUUID()
  answeredTurns.add(turnId)
  conversations.change(id, last => ({ ...last, notice: null }))
  if (!isAgain) addEntry(id, { id: saidBefore(turnId), at: new Date().toISOString(), by: 'user', text })
  beginReply(id, turnId)
  forgetEarlier(id)
  void readAloud(turnId, id)

  const { refusal, reply = null } = await ask(id, text, turnId)
  endReply(id, turnId, reply)
  if (reply?.task?.proposal.computedGateDecision === 'would-start-ungated')
    void startScreenTask(id, reply.task)
  void endReading(turnId, {
    hasFailed: !reply || Boolean(reply.failure),
    asksUser: Boolean(reply?.proposal),
  }).then(notice => notice && conversations.change(id, last => ({ ...last, notice })))
  if (refusal !== undefined) refuse(id, refusal, isAgain ? null : { turnId, text })
  // What follows was written for an answer that hasn't come.
  if (!reply || reply.failure) takeBackNext(id)
  else await sendNext(id)
}

export const saidBefore = (turnId: string) => `${turnId}-said`

interface Answered {
  readonly reply?: Partial<Said>
  /** Why the message isn't in the conversation. One that failed is, and stays without an answer. */
  readonly refusal?: string
}

async function ask(id: string, text: string, turnId: string): Promise<Answered> {
  let answer: ChiefAnswer
  try {
    answer = await window.tavik.chief.chat(id, text, turnId, takeUnheard(id))
  } catch (error) {
    const failure = messageOf(error)
    return (await isStored(id, text)) ? { reply: { failure } } : { refusal: failure }
  }
  if ('error' in answer) return { refusal: answer.error }
  // Every turn answers with a list of actions, even if it is empty. Without one, the message was refused.
  if ('response' in answer && !answer.actions) return { refusal: `${answer.response}` }
  return { reply: saidIn(answer) }
}

async function isStored(id: string, text: string): Promise<boolean> {
  const messages = await window.tavik.chief.getHistory(id).catch(() => [])
  return messages.findLast(({ role }) => role === 'user')?.content === text
}

/** Says why, and takes a new message out of the conversation again. */
function refuse(id: string, why: string, said: { turnId: string; text: string } | null): void {
  conversations.change(id, last => ({
    ...last,
    notice: why.replace(/^\[ (.*) \]$/, '$1'),
    ...(said && {
      next: joined(said.text, last.next),
      entries: last.entries.filter(entry => entry.id !== saidBefore(said.turnId)),
    }),
  }))
}

/** Ends what is under way in a conversation, and silences Kaelo there. */
export async function stopConversation(id: string): Promise<void> {
  dropTalk()
  hush(id)
  for (const each of underWayIn(conversations.get(id) ?? newConversation))
    await window.tavik.chief.stopTurn(each)
}
