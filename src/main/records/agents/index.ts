export { backfillAgentFolders } from './backfill.ts'
export { registerAgentHandlers } from './channels.ts'
export { buildAgentContext } from './context.ts'
export {
  appendToAgentFile,
  deleteAgentFile,
  listAgentFiles,
  readAgentFile,
  readAgentFileIfThere,
  writeAgentFile,
} from './files.ts'
export { agentFolderPath } from './folder.ts'
export { GLOBAL_MEMORY_PATH, readGlobalMemory, writeGlobalMemory } from './globalMemory.ts'
export { promoteToKnowledge } from './knowledge.ts'
export { withNewestEntries, withOwnTime } from './newestEntries.ts'
export { contentBeyondScaffold } from './ownContent.ts'
export { scaffoldAgentFolder } from './scaffold.ts'
export {
  type Author,
  addTokensUsed,
  authorsNamed,
  createAgent,
  deleteAgent,
  findGone,
  getAgent,
  getAuthor,
  incrementAgentTaskCount,
  listAgents,
  listAuthors,
  onAgentChanged,
  updateAgent,
  updateAgentStatus,
} from './store.ts'
export { createChiefAgent, createHrAgent } from './systemAgents.ts'
export {
  GLOBAL_MEMORY_TEMPLATE,
  PROTECTED_FILES,
  SKILLS_SECTION,
  scaffoldTemplateFor,
  USER_FILE,
} from './templates.ts'
export { appendUserFact, listUserFacts, replaceUserFact, sentencesNamed, userProfile } from './userFacts.ts'
export { markVaultDirty, takeVaultDirty } from './vaultFlag.ts'
export { logWork } from './workLog.ts'
