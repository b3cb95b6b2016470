import { useAction, useRequest } from '../../../shared/index.ts'

/** All projects, and those on which the agent works. */
export function useAssignments(agentId: string) {
  const lists = useRequest(async () => {
    const { clients, projects } = window.tavik
    const [all, own, owners] = await Promise.all([
      projects.list(),
      projects.getAgentProjects(agentId),
      clients.list(),
    ])
    return {
      projects: all,
      assigned: new Set(own.map(project => project.id)),
      clients: new Map(owners.map(client => [client.id, client.name])),
    }
  })

  /** Changes an assignment. Even if that fails, the switches afterwards show what is stored. */
  const change = useAction(async (projectId: string, assigned: boolean) => {
    const { assignAgent, unassignAgent } = window.tavik.projects
    try {
      return await (assigned ? assignAgent : unassignAgent)({ agentId, projectId })
    } finally {
      await lists.again()
    }
  })

  return { lists: lists.value, error: change.error ?? lists.error, assign: change.run }
}
