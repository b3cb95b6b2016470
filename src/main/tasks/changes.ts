import { broadcastToRenderer } from '../messages/index.ts'

/** What changes within this time is told once. */
const GATHER_MS = 250

let isWaiting = false

/** Has the pages look at the tasks again. Whoever writes a task calls it: nothing else tells them. */
export function tasksChanged(): void {
  if (isWaiting) return
  isWaiting = true
  setTimeout(() => {
    isWaiting = false
    broadcastToRenderer('task:changed')
  }, GATHER_MS).unref()
}
