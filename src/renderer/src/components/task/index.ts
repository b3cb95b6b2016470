// What lists of tasks and the dispatch bar need:
// - `openTask(id)` opens a task's sheet.
// - `startTask`, `startMedia` and `draftMedia` hand new work to an agent. They answer as soon as it runs, with the
//   id of its task, or with the reason why it can't; the sheet can repeat what was started with them.
// - `liveTexts` has what is being written for running tasks.

export { type ActiveTask, useActiveTask } from './activeTask.ts'
export { liveTexts } from './liveTexts.ts'
export { openTask, useOpenTask } from './openTask.ts'
export { draftMedia, type MediaKind, type MediaOrder, startMedia } from './startMedia.ts'
export { startTask, type TaskOrder } from './startTask.ts'
