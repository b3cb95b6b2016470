import type { ChiefLive } from '../../../../contract/index.ts'
import { broadcastToRenderer } from '../../../frame/messages/index.ts'
import {
  type CapabilityParams,
  type DispatchContext,
  type DispatchOutcome,
  dispatchDescriptor,
} from '../../capabilities/index.ts'
import { titleOfAction } from '../titles.ts'

/** Carries one action out, while every window shows that it is under way. */
export async function carryOutInSight(
  id: string,
  params: CapabilityParams,
  context: DispatchContext,
  live: ChiefLive,
): Promise<DispatchOutcome> {
  const over = showActivity(context.sessionId, live, id, titleOfAction(id))
  try {
    return await dispatchDescriptor(id, params, context)
  } finally {
    over()
  }
}

/** Shows in every window what the chief is doing. The function that it returns ends that. */
function showActivity(sessionId: string, live: ChiefLive, id: string, title: string): () => void {
  const before = live.actions
  live.actions = [...before, { id, title, isRunning: true }]
  broadcastToRenderer('chief:activity', { sessionId, id, title, state: 'running' })
  return () => {
    live.actions = [...before, { id, title, isRunning: false }]
    broadcastToRenderer('chief:activity', { sessionId, id, state: 'done' })
  }
}

/** Shows why an answer is waited for, until it is told that there is nothing to wait for. */
export function showWaits(sessionId: string, live: ChiefLive): (why: string | null) => void {
  let over: (() => void) | null = null
  return why => {
    if (why) over ??= showActivity(sessionId, live, 'wait', `${why}. Half a minute at most`)
    else {
      over?.()
      over = null
    }
  }
}
