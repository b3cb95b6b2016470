import type { Task } from '../../../contract/index.ts'
import { writeWaiting, writeWhenRoom } from '../../frame/storage/index.ts'
import { waitOf } from '../../frame/work/index.ts'
import { tasksChanged } from './changes.ts'

/** How tasks have ended whose records still say that they run, by task id. */
const ends = new Map<string, Partial<Task>>()

/**
 * Writes how a task has ended. If that fails, the task is shown as `meanwhile` says, since nobody works on it any more.
 * On a full disk, the writing is tried again until there is room.
 */
export function endTask(id: string, meanwhile: Partial<Task>, write: () => void): void {
  writeWhenRoom(`the end of task ${id}`, () => {
    ends.delete(id)
    try {
      write()
    } catch (error) {
      ends.set(id, meanwhile)
      tasksChanged(id)
      throw error
    }
  })
}

/** A task as it really is, if its record couldn't be written yet. */
export function withEnd(task: Task): Task {
  if (task.status !== 'running') return task
  const waitsFor = waitOf(task.id)
  return { ...task, ...(waitsFor && { waitsFor }), ...ends.get(task.id) }
}

/** Whether a task's end has been written. Only then may it run again, or the end could be lost. */
export function isEndWritten(id: string): boolean {
  if (ends.has(id)) writeWaiting()
  return !ends.has(id)
}
