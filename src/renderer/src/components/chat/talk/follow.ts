import type { ChiefActivity, ChiefLive, ChiefTurnText } from '../../../../../contract/index.ts'
import { entryOf } from '../../../../shared/conversation/entry.ts'
import { sleep } from '../../../lib/sleep.ts'
import { addEntry, beginReply, conversations, endReply, lives } from './conversations.ts'
import { settledElsewhere } from './decide.ts'
import { openConversation } from './history.ts'
import { forgetEnd } from './meetingNews.ts'
import { answeredTurns, saidBefore, sendNext } from './turn.ts'

/** How often to look whether a turn has ended whose answer goes to another window. */
const LOOK_MS = 1500

/** What has come of each turn's text since the last frame, in which all of it is drawn at once. */
const pieces = new Map<string, { readonly text: string; readonly isAnew: boolean }>()
let frame = 0

function draw(): void {
  frame = 0
  for (const [turnId, { text, isAnew }] of pieces) {
    lives.change(turnId, live => ({ ...live, text: isAnew ? text : live.text + text }))
  }
  pieces.clear()
}

function write({ sessionId, turnId, text, reset }: ChiefTurnText & { reset?: true }): void {
  if (!follow(sessionId, turnId)) return
  const { text: before = '', isAnew = false } = reset ? { isAnew: true } : (pieces.get(turnId) ?? {})
  pieces.set(turnId, { text: before + text, isAnew })
  frame ||= requestAnimationFrame(draw)
}

/** Shows what the chief says and does while it does so. Answers how to stop that. */
export function followChief(): () => void {
  const { chief } = window.tavik
  const subscriptions = [
    chief.onUserTurn(({ sessionId, turnId, text }) => {
      if (answeredTurns.has(turnId) || !conversations.get(sessionId)) return
      addEntry(sessionId, { id: saidBefore(turnId), at: new Date().toISOString(), by: 'user', text })
      follow(sessionId, turnId)
    }),
    chief.onDelta(write),
    chief.onActivity(showActivity),
    chief.onStored(({ sessionId, settled, told }) => {
      if (settled) settledElsewhere(sessionId, settled)
      if (told?.event?.type === 'meeting') forgetEnd(told.event.end.meetingId)
      if (told) addEntry(sessionId, entryOf(told))
    }),
  ]
  chief.onCuResult(({ sessionId, taskId, content, event }) => {
    // If the task couldn't begin, its card already says why.
    if (event.type === 'taskEnded' && !event.end.cost) return
    const message = { id: `${taskId}-result`, sessionId, role: 'assistant', content, event } as const
    addEntry(sessionId, entryOf({ ...message, inputMode: 'text', createdAt: new Date().toISOString() }))
  })
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe()
    cancelAnimationFrame(frame)
    frame = 0
  }
}

/** Activities name no turn: they belong to the latest of their conversation. */
function showActivity(activity: ChiefActivity): void {
  const turnId = conversations.get(activity.sessionId)?.turns.at(-1)
  if (!turnId) return
  const { id } = activity
  lives.change(turnId, live => {
    if (activity.state === 'running') {
      return { ...live, actions: [...live.actions, { id, title: activity.title, isRunning: true }] }
    }
    const running = live.actions.findLast(action => action.id === id && action.isRunning)
    const actions = live.actions.map(each => (each === running ? { ...each, isRunning: false } : each))
    return { ...live, actions }
  })
}

/** Opens a conversation, in which a turn may be under way since before this page was loaded. */
export async function openAndFollow(id: string): Promise<void> {
  await openConversation(id)
  const turn = await window.tavik.chief.getTurn(id)
  if (!turn || !follow(id, turn.turnId)) return
  // The turn's text up to now already holds the pieces that have come in the meantime.
  pieces.delete(turn.turnId)
  const { text, actions }: ChiefLive = turn
  lives.set(turn.turnId, { text, actions })
}

/** Shows a turn of an open conversation, whoever began it. Answers whether there is anything to show. */
function follow(id: string, turnId: string): boolean {
  if (lives.get(turnId)) return true
  if (answeredTurns.has(turnId) || !conversations.get(id)) return false
  beginReply(id, turnId)
  void lookAfter(id, turnId)
  return true
}

async function lookAfter(id: string, turnId: string): Promise<void> {
  const { getTurn, getHistory } = window.tavik.chief
  const isUnderWay = () =>
    getTurn(id).then(
      turn => turn?.turnId === turnId,
      () => true,
    )
  do await sleep(LOOK_MS)
  while (await isUnderWay())

  const last = (await getHistory(id).catch(() => [])).findLast(({ event }) => event?.type !== 'unbegun')
  const entry = last?.role === 'assistant' ? entryOf(last) : null
  answeredTurns.add(turnId)
  endReply(id, turnId, entry?.by === null ? { text: entry.text } : entry)
  await sendNext(id)
}
