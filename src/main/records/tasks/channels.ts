import { addEvent } from '../../frame/events/index.ts'
import { handle, handleOk } from '../../frame/messages/index.ts'
import { db } from '../../frame/storage/index.ts'
import { cancelTask } from '../../frame/work/index.ts'
import { findTasks } from './find.ts'
import {
  countTasks,
  createTask,
  deleteTask,
  getTask,
  listTasks,
  permanentlyDeleteAllDeletedTasks,
  permanentlyDeleteTask,
  restoreTask,
  softDeleteTask,
  updateTask,
} from './store.ts'

export function registerTaskHandlers(): void {
  handle('task:create', input =>
    db.transaction(() => {
      const task = createTask(input)
      const { id: taskId, workspaceId, agentName } = task
      addEvent({ workspaceId, type: 'TaskQueued', payload: { taskId, agentName } })
      return task
    }),
  )
  handle('task:get', getTask)
  handle('task:list', (workspaceId, filter) => listTasks(workspaceId, filter))
  handle('task:count', countTasks)
  handle('task:find', findTasks)
  handle('task:update', (id, patch) => updateTask(id, patch))
  handle('task:delete', id => {
    cancelTask(id)
    return deleteTask(id)
  })

  handleOk('tasks:softDelete', id => {
    cancelTask(id)
    softDeleteTask(id)
  })
  handleOk('tasks:restore', ({ taskId, originalStatus }) => restoreTask(taskId, originalStatus))
  handleOk('tasks:permanentDelete', taskId => {
    cancelTask(taskId)
    permanentlyDeleteTask(taskId)
  })
  handleOk('tasks:permanentDeleteAllDeleted', projectId => permanentlyDeleteAllDeletedTasks(projectId))
}
