export { registerTaskHandlers } from './channels.ts'
export { endTask, isEndWritten } from './ends.ts'
export { recoverInterruptedTasks } from './recovery.ts'
export { createTask, getTask, getWorkflowRunTasks, listTasks, updateTask } from './store.ts'
