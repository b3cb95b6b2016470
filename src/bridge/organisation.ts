import { request } from './members.ts'

export const clients = {
  create: request('clients:create'),
  list: request('clients:list'),
  update: request('clients:update'),
}

export const projects = {
  create: request('projects:create'),
  list: request('projects:list'),
  update: request('projects:update'),
  assignAgent: request('projects:assignAgent'),
  unassignAgent: request('projects:unassignAgent'),
  getAgentProjects: request('projects:getAgentProjects'),
  getProjectAgents: request('projects:getProjectAgents'),
}

export const context = {
  get: request('context:get'),
  set: request('context:set'),
}
