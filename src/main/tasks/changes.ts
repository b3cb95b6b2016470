import { broadcastToRenderer } from '../messages/index.ts'
import { followWaits } from '../work/index.ts'

/** What changes within this time is told once. */
const GATHER_MS = 250

const changed = new Set<string>()

/** Has the pages look at these tasks again. Whoever writes a task calls it: nothing else tells them. */
export function tasksChanged(...ids: readonly string[]): void {
  if (changed.size === 0) setTimeout(tell, GATHER_MS).unref()
  for (const id of ids) changed.add(id)
}

function tell(): void {
  broadcastToRenderer('task:changed', [...changed])
  changed.clear()
}

followWaits(id => tasksChanged(id))
