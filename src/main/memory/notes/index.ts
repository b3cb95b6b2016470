export { registerMemoryNoteHandlers } from './channels.ts'
export { MEMORY_DIR } from './folders.ts'
export { processWaitingNotes, rememberTask } from './processor.ts'
export { searchNotes } from './vault.ts'
