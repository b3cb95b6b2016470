import type { ChiefAnswer } from '../../../../../contract/index.ts'
import { messageOf } from '../../../../shared/index.ts'
import { add, beginReply, conversations, drafts, endReply } from './conversations.ts'
import { saidIn } from './entry.ts'
import { forgetEarlier } from './history.ts'

const STILL_ANSWERING = 'Kaelo is still answering. Send this afterwards, or stop the answer first.'

/** Turns whose answer comes to this page by itself, or has come already. */
export const answeredTurns = new Set<string>()

/** Sends what is in the conversation's field. */
export async function send(id: string): Promise<void> {
  const draft = drafts.get(id) ?? ''
  const conversation = conversations.get(id)
  if (!draft.trim() || !conversation) return
  if (conversation.turns.length > 0) {
    conversations.change(id, last => ({ ...last, notice: STILL_ANSWERING }))
    return
  }

  const turnId = crypto.randomUUID()
  answeredTurns.add(turnId)
  drafts.set(id, '')
  conversations.change(id, last => ({ ...last, notice: null }))
  add(id, { id: saidBefore(turnId), at: new Date().toISOString(), by: 'user', text: draft })
  beginReply(id, turnId)
  forgetEarlier(id)

  const answer = await ask(id, draft, turnId)
  if (answer.refusal !== undefined) takeBack(id, turnId, draft, answer.refusal)
  else endReply(id, turnId, answer.reply)
}

export const saidBefore = (turnId: string) => `${turnId}-said`

/** A message that was refused isn't in the conversation; one that failed is, and stays without an answer. */
async function ask(id: string, text: string, turnId: string) {
  let answer: ChiefAnswer
  try {
    answer = await window.tavik.chief.chat(id, text, turnId)
  } catch (error) {
    const failure = messageOf(error)
    return (await isStored(id, text)) ? { reply: { failure } } : { refusal: failure }
  }
  if ('error' in answer) return { refusal: answer.error }
  // Without a list of actions, however empty, there was no turn.
  if ('response' in answer && !answer.actions) return { refusal: `${answer.response}` }
  return { reply: saidIn(answer) }
}

async function isStored(id: string, text: string): Promise<boolean> {
  const messages = await window.tavik.chief.getHistory(id).catch(() => [])
  return messages.findLast(({ role }) => role === 'user')?.content === text
}

/** Back into the field with it, before whatever has been written there since. */
function takeBack(id: string, turnId: string, text: string, why: string): void {
  endReply(id, turnId, null)
  conversations.change(id, last => ({
    ...last,
    notice: why.replace(/^\[ (.*) \]$/, '$1'),
    entries: last.entries.filter(entry => entry.id !== saidBefore(turnId)),
  }))
  drafts.set(id, [text, drafts.get(id)].filter(Boolean).join('\n\n'))
}

export async function stop(id: string): Promise<void> {
  for (const turnId of conversations.get(id)?.turns ?? []) await window.tavik.chief.stopTurn(turnId)
}
