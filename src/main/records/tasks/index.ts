export { registerTaskHandlers } from './channels.ts'
export { endTask, isEndWritten } from './ends.ts'
export { hasOutsideWords, isUnseen, noteOutsideWords, noteUnseen, ownWordsIn } from './outsideWords.ts'
export { recoverInterruptedTasks } from './recovery.ts'
export {
  alsoPurge,
  createTask,
  getTask,
  getWorkflowRunTasks,
  listTasks,
  NO_STUDY,
  updateTask,
} from './store.ts'
