/*
 * Picks the active task and its provider's vendor, and hands both to the strip of thoughts until
 * the task's stream is done.
 */
import { useEffect, useState } from 'react'
import { useRecords } from '../records/useRecords.ts'
import { type ActiveTask, useActiveTask } from '../task/activeTask.ts'
import { InnerMonologue } from './InnerMonologue.tsx'

/** Shows the thoughts about the task that a model was given last, until its stream ends. */
export function Ticker() {
  const active = useActiveTask()
  const providers = useRecords().providers.value
  // Holds the task object itself, not its id. A later object counts as not ended, even if it has
  // the same id.
  const [ended, setEnded] = useState<ActiveTask | null>(null)

  useEffect(() => {
    if (!active) return
    return window.tavik.onTaskStream(({ taskId, done }) => {
      if (done && taskId === active.taskId) setEnded(active)
    })
  }, [active])

  const provider = providers?.find(({ id }) => id === active?.providerId)
  return (
    <InnerMonologue
      activeTaskId={active && active !== ended ? active.taskId : null}
      isAnthropicProvider={provider?.vendor === 'anthropic'}
    />
  )
}
