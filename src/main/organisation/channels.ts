import { handleOk, handleOr } from '../messages/index.ts'
import {
  assignAgentToProject,
  getAgentProjects,
  getProjectAgents,
  unassignAgentFromProject,
} from './assignments.ts'
import { createClient, listClients, updateClient } from './clients.ts'
import { getActiveContext, setActiveContext } from './context.ts'
import { createProject, listProjects, updateProject } from './projects.ts'

const nothing = () => []

export function registerOrganisationHandlers(): void {
  handleOk('clients:create', ({ name, color }) => ({ client: createClient(name, color) }))
  handleOr('clients:list', nothing, listClients)
  handleOk('clients:update', ({ id, updates }) => updateClient(id, updates))

  handleOk('projects:create', ({ name, clientId, color }) => ({
    project: createProject(name, clientId, color),
  }))
  handleOr('projects:list', nothing, listProjects)
  handleOk('projects:update', ({ id, updates }) => updateProject(id, updates))
  handleOk('projects:assignAgent', ({ agentId, projectId }) => assignAgentToProject(agentId, projectId))
  handleOk('projects:unassignAgent', ({ agentId, projectId }) => unassignAgentFromProject(agentId, projectId))
  handleOr('projects:getAgentProjects', nothing, getAgentProjects)
  handleOr('projects:getProjectAgents', nothing, getProjectAgents)

  handleOr('context:get', () => ({ projectId: null }), getActiveContext)
  handleOk('context:set', setActiveContext)
}
