import {
  type CapabilityParams,
  type DispatchContext,
  type DispatchOutcome,
  dispatchDescriptor,
  getDescriptor,
} from '../../capabilities/index.ts'
import { broadcastToRenderer } from '../../messages/index.ts'

/** Carries one action out, while every window shows that it is under way. */
export async function act(
  id: string,
  params: CapabilityParams,
  context: DispatchContext,
): Promise<DispatchOutcome> {
  const { sessionId } = context
  const title = getDescriptor(id)?.title ?? id
  broadcastToRenderer('chief:activity', { sessionId, id, title, state: 'running' })
  try {
    return await dispatchDescriptor(id, params, context)
  } finally {
    broadcastToRenderer('chief:activity', { sessionId, id, state: 'done' })
  }
}
