import type { ChiefActivity, ChiefTurnText } from '../../../../../contract/index.ts'
import { knowTitle } from './actionNames.ts'
import { add, beginReply, conversations, endReply, lives } from './conversations.ts'
import { entryOf } from './entry.ts'
import { answeredTurns, saidBefore } from './turn.ts'

/** How often a turn that another window asked for is looked after, since its answer goes there. */
const LOOK_MS = 1500

/** Shows what the chief says and does while it does so. Answers how to stop that. */
export function followChief(): () => void {
  const { chief } = window.tavik
  const pieces = new Map<string, string>()
  let frame = 0

  /** All that came since the last frame is drawn at once. */
  function draw(): void {
    frame = 0
    for (const [turnId, text] of pieces) lives.change(turnId, live => ({ ...live, text: live.text + text }))
    pieces.clear()
  }

  const write = ({ sessionId, turnId, text, reset }: ChiefTurnText & { reset?: true }) => {
    if (!isShown(sessionId, turnId)) return
    if (reset) {
      pieces.delete(turnId)
      lives.change(turnId, live => ({ ...live, text }))
    } else {
      pieces.set(turnId, (pieces.get(turnId) ?? '') + text)
      frame ||= requestAnimationFrame(draw)
    }
  }

  const subscriptions = [
    chief.onUserTurn(({ sessionId, turnId, text }) => {
      if (answeredTurns.has(turnId) || !conversations.get(sessionId)) return
      add(sessionId, { id: saidBefore(turnId), at: new Date().toISOString(), by: 'user', text })
      isShown(sessionId, turnId)
    }),
    chief.onDelta(write),
    chief.onActivity(showActivity),
  ]
  chief.onCuResult(({ sessionId, taskId, content }) =>
    add(sessionId, { id: `${taskId}-result`, at: new Date().toISOString(), by: 'chief', text: content }),
  )
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe()
    cancelAnimationFrame(frame)
  }
}

/** A turn of an open conversation that began elsewhere, or before this page was loaded, is shown as well. */
function isShown(sessionId: string, turnId: string): boolean {
  if (lives.get(turnId)) return true
  if (answeredTurns.has(turnId) || !conversations.get(sessionId)) return false
  beginReply(sessionId, turnId)
  void lookAfter(sessionId, turnId)
  return true
}

async function lookAfter(sessionId: string, turnId: string): Promise<void> {
  while (conversations.get(sessionId)) {
    await new Promise(resolve => setTimeout(resolve, LOOK_MS))
    const messages = await window.tavik.chief.getHistory(sessionId).catch(() => [])
    const last = messages.at(-1)
    if (last?.role !== 'assistant') continue
    const entry = entryOf(last)
    answeredTurns.add(turnId)
    endReply(sessionId, turnId, entry.by === 'chief' ? entry : { text: entry.text })
    return
  }
  lives.delete(turnId)
}

/** Activities name no turn: they belong to the latest of their conversation. */
function showActivity(activity: ChiefActivity): void {
  const turnId = conversations.get(activity.sessionId)?.turns.at(-1)
  if (!turnId) return
  const { id } = activity
  if (activity.state === 'running') knowTitle(id, activity.title)
  lives.change(turnId, live => {
    if (activity.state === 'running') {
      return { ...live, actions: [...live.actions, { id, isRunning: true }] }
    }
    const running = live.actions.findLast(action => action.id === id && action.isRunning)
    const actions = live.actions.map(each => (each === running ? { ...each, isRunning: false } : each))
    return { ...live, actions }
  })
}
