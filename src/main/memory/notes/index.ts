export { registerMemoryNoteHandlers } from './channels.ts'
export { MEMORY_DIR, resolveScopeForProject } from './folders.ts'
export { processWaitingNotes, rememberTask } from './processor.ts'
export { listVaultNotes } from './vault.ts'
