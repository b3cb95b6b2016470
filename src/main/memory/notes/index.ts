export { registerMemoryNoteHandlers } from './channels.ts'
export {
  AGENT_SELF_DIR,
  ensureMemoryDirs,
  MEMORY_DIR,
  resolveScopeForProject,
} from './folders.ts'
export {
  processAllStagingNotes,
  processNewStagingNote,
  processWaitingNotes,
  rememberTask,
} from './processor.ts'
export { recallMemory } from './recall.ts'
export { type StagingNote, writeStagingNote } from './staging.ts'
export {
  findVaultNoteForTask,
  listVaultNotes,
  markVaultNoteSuperseded,
  writeCorrectionNote,
  writeVaultNote,
} from './vault.ts'
