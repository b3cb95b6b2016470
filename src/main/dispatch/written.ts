import { db } from '../storage/index.ts'
import { updateTask } from '../tasks/index.ts'
import { broadcastStreamChunk } from './stream.ts'

/** So much of an answer is lost, at most, with a process that is killed. */
const SAVE_MS = 3000

/** What has been written since it was last stored, from its beginning, by the ids of the tasks. */
const unsaved = new Map<string, string>()
let timer: ReturnType<typeof setTimeout> | undefined

/** Has the text so far stored soon: it may be most of the answer, and has been paid for. */
export function keepWritten(taskId: string, text: string): void {
  unsaved.set(taskId, text)
  timer ??= setTimeout(saveWritten, SAVE_MS)
}

/** The task has its final text. Answers what of an earlier one isn't stored yet. */
export function endWriting(taskId: string): string | undefined {
  const text = unsaved.get(taskId)
  unsaved.delete(taskId)
  broadcastStreamChunk(taskId, '', true)
  return text
}

/** Stores it now, as the application quits. */
export function saveWritten(): void {
  clearTimeout(timer)
  timer = undefined
  try {
    db.transaction(() => {
      for (const [taskId, result] of unsaved) updateTask(taskId, { result })
    })
    unsaved.clear()
  } catch (error) {
    console.warn('[Dispatch] what agents are writing could not be stored:', error)
  }
}
