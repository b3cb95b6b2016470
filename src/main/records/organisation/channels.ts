/*
 * Connects the message channels for clients, projects, assignments and the active context to the
 * functions that do the work. Nothing is reachable until the register function has run.
 */
import { handle, handleOk } from '../../frame/messages/index.ts'
import {
  assignAgentToProject,
  getAgentProjects,
  getProjectAgents,
  unassignAgentFromProject,
} from './assignments.ts'
import { createClient, listClients, updateClient } from './clients.ts'
import { getActiveContext, setActiveContext } from './context.ts'
import { createProject, listProjects, updateProject } from './projects.ts'

/**
 * Lists are served by `handle`, which fails if they can't be read. An empty list would say that the user has nothing.
 */
export function registerOrganisationHandlers(): void {
  // The caller sends one object, which is unpacked into separate arguments; the new record goes
  // back under the name `client`.
  handleOk('clients:create', ({ name, color }) => ({ client: createClient(name, color) }))
  handle('clients:list', listClients)
  handleOk('clients:update', ({ id, updates }) => updateClient(id, updates))

  handleOk('projects:create', ({ name, clientId, color }) => ({
    project: createProject(name, clientId, color),
  }))
  handle('projects:list', listProjects)
  // Unlike creation, an update hands on whatever the function returns, without a wrapper.
  handleOk('projects:update', ({ id, updates }) => updateProject(id, updates))
  handleOk('projects:assignAgent', ({ agentId, projectId }) => assignAgentToProject(agentId, projectId))
  handleOk('projects:unassignAgent', ({ agentId, projectId }) => unassignAgentFromProject(agentId, projectId))
  handle('projects:getAgentProjects', getAgentProjects)
  handle('projects:getProjectAgents', getProjectAgents)

  handle('context:get', getActiveContext)
  // Passed on directly, so the function receives the arguments of the message without unpacking.
  handleOk('context:set', setActiveContext)
}
