export { registerMemoryEntryHandlers } from './channels.ts'
export { getMemoryContext, setMemory } from './entries.ts'
export * from './notes/index.ts'
