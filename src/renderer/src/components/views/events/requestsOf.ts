import type { AppEvent } from '../../../../../contract/index.ts'
import { shortTitle } from '../../../lib/wording.ts'

/** By the ids of the tasks. What a task is to do never changes, so it is asked for once. */
const known = new Map<string, string>()

/** What the tasks of these events are to do, as far as they are still there. */
export async function requestsOf(events: readonly AppEvent[]): Promise<ReadonlyMap<string, string>> {
  const ids = new Set(events.map(({ payload }) => payload.taskId).filter(id => typeof id === 'string'))
  const missing = [...ids].filter(id => !known.has(id))
  await Promise.all(
    missing.map(async id => {
      const task = await window.tavik.tasks.get(id)
      if (task) known.set(id, shortTitle(task.text))
    }),
  )
  return known
}
