export { registerMemoryEntryHandlers } from './channels.ts'
export {
  deleteMemory,
  getMemory,
  getMemoryById,
  getMemoryContext,
  listMemory,
  setMemory,
} from './entries.ts'
export * from './notes/index.ts'
