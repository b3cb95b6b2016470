export {
  AgentFileAccessError,
  canWriteGlobalMemory,
  checkAgentFileAccess,
} from './access.ts'
export { backfillAgentFolders } from './backfill.ts'
export { buildSystemPrompt } from './basePrompt.ts'
export { registerAgentHandlers } from './channels.ts'
export { type AgentContext, buildAgentContext, type Surface } from './context.ts'
export { defaultAIPerms, defaultProfile, defaultRole, normalizeAIPerms } from './defaults.ts'
export {
  AgentFileChangedError,
  appendToAgentFile,
  deleteAgentFile,
  listAgentFiles,
  readAgentFile,
  writeAgentFile,
} from './files.ts'
export { agentFolderPath } from './folder.ts'
export { GLOBAL_MEMORY_PATH, readGlobalMemory, writeGlobalMemory } from './globalMemory.ts'
export { promoteToKnowledge } from './knowledge.ts'
export { getAgentPrivilegedRoles, parseRoleList } from './roles.ts'
export { scaffoldAgentFolder } from './scaffold.ts'
export {
  createAgent,
  deleteAgent,
  getAgent,
  incrementAgentTaskCount,
  listAgents,
  updateAgent,
  updateAgentStatus,
} from './store.ts'
export { createChiefAgent, createHrAgent } from './systemAgents.ts'
export { PROTECTED_FILES } from './templates.ts'
export { appendUserFact } from './userFacts.ts'
export { markVaultDirty, takeVaultDirty } from './vaultFlag.ts'
