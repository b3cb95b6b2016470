export {
  assignAgentToProject,
  getAgentProjects,
  getProjectAgents,
  unassignAgentFromProject,
} from './assignments.ts'
export { registerOrganisationHandlers } from './channels.ts'
export { createClient, getClient, listClients, updateClient } from './clients.ts'
export { getActiveContext, setActiveContext } from './context.ts'
export { createProject, getProject, listProjects, updateProject } from './projects.ts'
