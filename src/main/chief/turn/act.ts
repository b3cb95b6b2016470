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
): Promise<DispatchOutcome> {
  const { sessionId } = context
  broadcastToRenderer('chief:activity', { sessionId, id, title: titleOf(id), state: 'running' })
  try {
    return await dispatchDescriptor(id, params, context)
  } finally {
    broadcastToRenderer('chief:activity', { sessionId, id, state: 'done' })
  }
}
