import { updateAgentStatus } from '../agents/index.ts'

/** How much each agent has in hand. */
const inHand = new Map<string, number>()

/** Runs a task's work of whatever kind. An agent can have several at once, and is idle after the last. */
export async function atWork<T>(agentId: string, work: () => Promise<T>): Promise<T> {
  inHand.set(agentId, (inHand.get(agentId) ?? 0) + 1)
  try {
    updateAgentStatus(agentId, 'running')
    return await work()
  } finally {
    const left = (inHand.get(agentId) ?? 0) - 1
    inHand.set(agentId, left)
    if (left === 0) updateAgentStatus(agentId, 'idle')
  }
}
