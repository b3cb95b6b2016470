/*
 * Surrounds one dispatch with a running and a done signal, each given both in the shared live
 * state and as a broadcast.
 */
import type { ChiefLive } from '../../../contract/index.ts'
import {
  type CapabilityParams,
  type DispatchContext,
  type DispatchOutcome,
  dispatchDescriptor,
} from '../../capabilities/index.ts'
import { broadcastToRenderer } from '../../messages/index.ts'
import { titleOf } from '../titles.ts'

/** Carries one action out, while every window shows that it is under way. */
export async function act(
  id: string,
  params: CapabilityParams,
  context: DispatchContext,
  live: ChiefLive,
): Promise<DispatchOutcome> {
  const { sessionId } = context
  const title = titleOf(id)
  // Both later writes start from this list, so the finished entry replaces the running one. Calls
  // that share a live state therefore mustn't overlap.
  const before = live.actions
  live.actions = [...before, { id, title, isRunning: true }]
  broadcastToRenderer('chief:activity', { sessionId, id, title, state: 'running' })
  try {
    // The await keeps the finally block from reporting the end while the action still runs.
    return await dispatchDescriptor(id, params, context)
  } finally {
    live.actions = [...before, { id, title, isRunning: false }]
    broadcastToRenderer('chief:activity', { sessionId, id, state: 'done' })
  }
}
