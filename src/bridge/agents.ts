/*
 * Groups the requests about agents, their files, their memory and anomaly flags by the names that
 * callers use. Every entry is made by `request` from the name of its channel, so this code holds
 * no logic or state.
 */
import { request } from './members.ts'

/**
 * The prefix can’t be derived from the name of the group: the three entries about trust and
 * outcomes use `agents:`, the others `agent:`.
 */
export const agents = {
  create: request('agent:create'),
  get: request('agent:get'),
  list: request('agent:list'),
  update: request('agent:update'),
  delete: request('agent:delete'),
  updateStatus: request('agent:updateStatus'),
  pickAvatar: request('agent:pickAvatar'),
  readAvatar: request('agent:readAvatar'),
  getTrustStats: request('agents:getTrustStats'),
  setTrustMode: request('agents:setTrustMode'),
  recordOutcome: request('agents:recordOutcome'),
}

/**
 * Admin access has channels of its own, not a flag on the plain ones.
 */
export const agentFiles = {
  read: request('agentFile:read'),
  write: request('agentFile:write'),
  append: request('agentFile:append'),
  list: request('agentFile:list'),
  delete: request('agentFile:delete'),
  writeGlobalMemory: request('agentFile:writeGlobalMemory'),
  promoteKnowledge: request('agentFile:promoteKnowledge'),
  adminRead: request('agentFile:adminRead'),
  adminWrite: request('agentFile:adminWrite'),
  adminList: request('agentFile:adminList'),
  adminReadGlobal: request('agentFile:adminReadGlobal'),
}

export const anomalyFlags = {
  list: request('anomalyFlag:list'),
  resolve: request('anomalyFlag:resolve'),
  insert: request('anomalyFlag:insert'),
}

export const agentMemory = {
  forceTick: request('agentMemory:forceTick'),
}
