/*
 * Carries what the chief pushes into the open conversations. Pieces of text pass through `follow`,
 * which begins the reply if need be, then wait by turn until the next frame appends them to the
 * live text. Activities change the live record at once.
 */
import type { ChiefActivity, ChiefTurnText } from '../../../../../contract/index.ts'
import { add, conversations, lives } from './conversations.ts'
import { follow } from './elsewhere.ts'
import { answeredTurns, saidBefore } from './turn.ts'

/** Shows what the chief says and does while it does so. Answers how to stop that. */
export function followChief(): () => void {
  const { chief } = window.tavik
  const pieces = new Map<string, string>()
  // Zero means that no frame is requested, so `||=` below asks for one only once until `draw` has
  // run.
  let frame = 0

  /** All that came since the last frame is drawn at once. */
  function draw(): void {
    frame = 0
    for (const [turnId, text] of pieces) lives.change(turnId, live => ({ ...live, text: live.text + text }))
    pieces.clear()
  }

  const write = ({ sessionId, turnId, text, reset }: ChiefTurnText & { reset?: true }) => {
    if (!follow(sessionId, turnId)) return
    if (reset) {
      // Pieces still waiting belong to the replaced text; with "lo" waiting, a reset to "Hi" would
      // otherwise become "Hilo".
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
      // Added before `follow`, so that the user's words stand above the reply it begins.
      add(sessionId, { id: saidBefore(turnId), at: new Date().toISOString(), by: 'user', text })
      follow(sessionId, turnId)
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

/** Activities name no turn: they belong to the latest of their conversation. */
function showActivity(activity: ChiefActivity): void {
  const turnId = conversations.get(activity.sessionId)?.turns.at(-1)
  if (!turnId) return
  const { id } = activity
  lives.change(turnId, live => {
    if (activity.state === 'running') {
      return { ...live, actions: [...live.actions, { id, title: activity.title, isRunning: true }] }
    }
    // The same action can run twice in a turn; only the latest one still running is ended.
    const running = live.actions.findLast(action => action.id === id && action.isRunning)
    const actions = live.actions.map(each => (each === running ? { ...each, isRunning: false } : each))
    return { ...live, actions }
  })
}
