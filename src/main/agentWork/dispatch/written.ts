import { db } from '../../frame/storage/index.ts'
import { updateTask } from '../../records/tasks/index.ts'
import { broadcastStreamChunk } from './stream.ts'

/** How often unfinished answers are stored. At most this much is lost if the process is killed. */
const SAVE_MS = 3000

/** By task: its whole text so far, if a part of it isn't stored yet. */
const unsaved = new Map<string, string>()
let timer: ReturnType<typeof setTimeout> | undefined

/** Has the text so far stored soon: it may be most of the answer, and has been paid for. */
export function keepWritten(taskId: string, text: string): void {
  unsaved.set(taskId, text)
  timer ??= setTimeout(saveWritten, SAVE_MS)
}

/** Ends a task's live text. Answers the text if a part of it isn't stored yet. */
export function endWriting(taskId: string): string | undefined {
  const text = unsaved.get(taskId)
  unsaved.delete(taskId)
  broadcastStreamChunk(taskId, '', true)
  return text
}

/** Stores all unfinished answers now, since the application quits. */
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
