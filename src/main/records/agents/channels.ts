import { addEvent } from '../../frame/events/index.ts'
import { handle, handleOr } from '../../frame/messages/index.ts'
import { db, normalizeLineEndings } from '../../frame/storage/index.ts'
import { getAgentTrustStats } from '../trust/index.ts'
import { AgentFileAccessError, canWriteGlobalMemory, checkAgentFileAccess } from './access.ts'
import { pickAvatar, readAvatar } from './avatars.ts'
import { appendToAgentFile, deleteAgentFile, listAgentFiles, readAgentFile, writeAgentFile } from './files.ts'
import { readGlobalMemory, writeGlobalMemory } from './globalMemory.ts'
import { promoteToKnowledge } from './knowledge.ts'
import {
  createAgent,
  deleteAgent,
  findGone,
  getAgent,
  listAgents,
  updateAgent,
  updateAgentStatus,
} from './store.ts'

export function registerAgentHandlers(): void {
  registerRecords()
  registerFiles()
  registerUserFiles()
}

function registerRecords(): void {
  handle('agent:create', input =>
    db.transaction(() => {
      const agent = createAgent(input)
      const { id: agentId, workspaceId, name, role } = agent
      addEvent({ workspaceId, type: 'AgentSpawned', payload: { agentId, name, role: role.jobTitle } })
      return { ok: true, agent }
    }),
  )
  handle('agent:get', getAgent)
  handle('agent:list', listAgents)
  handle('agent:findGone', findGone)
  handle('agent:listUse', workspaceId =>
    listAgents(workspaceId).map(({ id, name, meta }) => ({ id, name, meta })),
  )
  handle('agent:update', (id, patch) =>
    db.transaction(() => {
      const agent = updateAgent(id, patch)
      if (agent) {
        const { workspaceId, name } = agent
        addEvent({ workspaceId, type: 'AgentUpdated', payload: { agentId: id, name } })
      }
      return agent
    }),
  )
  handle('agent:delete', id =>
    db.transaction(() => {
      const agent = getAgent(id)
      const isDeleted = deleteAgent(id)
      if (agent && isDeleted) {
        const { workspaceId, name } = agent
        addEvent({ workspaceId, type: 'AgentDeleted', payload: { agentId: id, name } })
      }
      return isDeleted
    }),
  )
  handle('agent:updateStatus', (id, status) => {
    updateAgentStatus(id, status)
    return true
  })
  handle('agent:pickAvatar', pickAvatar)
  handleOr('agent:readAvatar', () => null, readAvatar)
}

/** What one agent does in its own or another one's folder. */
function registerFiles(): void {
  handle('agentFile:read', (requester, target, filename) => {
    checkAgentFileAccess(requester, target, 'read', filename)
    return readAgentFile(target, filename)
  })
  handle('agentFile:write', (requester, target, filename, content) => {
    checkAgentFileAccess(requester, target, 'write', filename)
    writeAgentFile(target, filename, content)
  })
  handle('agentFile:append', (requester, target, filename, entry) => {
    checkAgentFileAccess(requester, target, 'write', filename)
    appendToAgentFile(target, filename, entry)
  })
  handle('agentFile:list', (requester, target) => {
    checkAgentFileAccess(requester, target, 'read')
    return listAgentFiles(target)
  })
  handle('agentFile:delete', (requester, target, filename) => {
    // Checks the right to the whole folder. The HR agent may write some files in it, but delete none.
    checkAgentFileAccess(requester, target, 'write')
    deleteAgentFile(target, filename)
  })
  handle('agentFile:writeGlobalMemory', (requester, content) => {
    if (!canWriteGlobalMemory(requester)) {
      throw new AgentFileAccessError(`Agent ${requester} does not have permission to write GlobalMemory.md`)
    }
    writeGlobalMemory(content)
  })
  handle('agentFile:promoteKnowledge', (agentId, entry) =>
    promoteToKnowledge(agentId, entry, getAgentTrustStats(agentId).trustMode),
  )
}

/** The editor in which users change agents' files. They may change all of them, so no rights are checked. */
function registerUserFiles(): void {
  handle('agentFile:adminRead', (agentId, filename) => normalizeLineEndings(readAgentFile(agentId, filename)))
  handle('agentFile:adminWrite', (agentId, filename, content, baseline) =>
    writeAgentFile(agentId, filename, content, baseline),
  )
  handle('agentFile:adminList', listAgentFiles)
  handle('agentFile:adminReadGlobal', readGlobalMemory)
}
