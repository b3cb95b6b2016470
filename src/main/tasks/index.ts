export { registerTaskHandlers } from './channels.ts'
export { recoverInterruptedTasks } from './recovery.ts'
export { createTask, deleteTask, getTask, getWorkflowRunTasks, listTasks, updateTask } from './store.ts'
