import { broadcastToRenderer } from '../../frame/messages/index.ts'
import { followWaits } from '../../frame/work/index.ts'

/** Changes within this time are told together. */
const GATHER_MS = 250

const changed = new Set<string>()

/**
 * Tells the pages to read these tasks again. Has to be called by everybody who changes a task, since pages notice
 * nothing by themselves.
 */
export function tasksChanged(...ids: readonly string[]): void {
  if (changed.size === 0) setTimeout(tell, GATHER_MS).unref()
  for (const id of ids) changed.add(id)
}

function tell(): void {
  broadcastToRenderer('task:changed', [...changed])
  changed.clear()
}

followWaits(id => tasksChanged(id))
