export { registerMemoryEntryHandlers } from './channels.ts'
export { getMemory, getMemoryContext, listMemory, setMemory } from './entries.ts'
export * from './notes/index.ts'
