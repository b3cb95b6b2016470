import { updateAgentStatus } from '../agents/index.ts'
import { writeWhenRoom } from '../storage/index.ts'

/** How much each agent has in hand. */
const inHand = new Map<string, number>()

/** Runs a task's work of whatever kind. An agent can have several at once, and is idle after the last. */
export async function atWork<T>(agentId: string, work: () => Promise<T>): Promise<T> {
  inHand.set(agentId, (inHand.get(agentId) ?? 0) + 1)
  try {
    updateAgentStatus(agentId, 'running')
    return await work()
  } finally {
    inHand.set(agentId, (inHand.get(agentId) ?? 0) - 1)
    writeWhenRoom(`the status of agent ${agentId}`, () => {
      if (!inHand.get(agentId)) updateAgentStatus(agentId, 'idle')
    })
  }
}
