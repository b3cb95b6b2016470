import type { Agent, Task } from '../../../contract/index.ts'
import { writeWhenRoom } from '../../frame/storage/index.ts'
import { clipLine } from '../../frame/text/index.ts'
import { doWork } from '../../frame/work/index.ts'
import { updateAgentStatus } from '../../records/agents/index.ts'

/** How much of a task's text is told, so that one can tell it from others. */
const MOST = 60

/** How many tasks each agent is working on. */
const inHand = new Map<string, number>()

/** Runs a task's work of whatever kind. An agent can have several at once, and is idle after the last. */
export async function runTaskWork<T>(
  { id, name }: Pick<Agent, 'id' | 'name'>,
  task: Pick<Task, 'id' | 'text'>,
  run: (signal: AbortSignal) => Promise<T>,
): Promise<T> {
  const before = inHand.get(id) ?? 0
  inHand.set(id, before + 1)
  try {
    if (before === 0) updateAgentStatus(id, 'running')
    const words = clipLine(task.text, MOST)
    return await doWork({ name: `“${words}” (${name})`, taskId: task.id }, run)
  } finally {
    inHand.set(id, (inHand.get(id) ?? 0) - 1)
    writeWhenRoom(`the status of agent ${id}`, () => {
      if (!inHand.get(id)) updateAgentStatus(id, 'idle')
    })
  }
}
