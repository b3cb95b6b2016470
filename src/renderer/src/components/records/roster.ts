import type { Agent } from '../../../../contract/index.ts'

export const isSystemAgent = ({ privilegedRoles }: Agent) => privilegedRoles.length > 0

/**
 * The agents that have a card: first those that the user has hired, then those of the system. The chief has the chat
 * instead.
 */
export function roster(agents: readonly Agent[]) {
  const hired = agents.filter(agent => !isSystemAgent(agent))
  const system = agents.filter(agent => isSystemAgent(agent) && !agent.privilegedRoles.includes('chief'))
  return { hired, system }
}
