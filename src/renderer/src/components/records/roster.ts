import type { Agent } from '../../../../contract/index.ts'

export const isSystemAgent = ({ privilegedRoles }: Agent) => privilegedRoles.length > 0

/** Who has a card: those the user hired, then the system's own. The chief has the chat instead. */
export function roster(agents: readonly Agent[]) {
  const hired = agents.filter(agent => !isSystemAgent(agent))
  const system = agents.filter(agent => isSystemAgent(agent) && !agent.privilegedRoles.includes('chief'))
  return { hired, system }
}
