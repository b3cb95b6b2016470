import { useEffect, useState } from 'react'
import type { Task } from '../../../../../contract/index.ts'
import { useRequest } from '../../../../shared/index.ts'
import { LOOK_AGAIN_MS } from '../../work/work.ts'

const SETTLED = ['done', 'error', 'cancelled', 'deleted']

/** The stored record of a task, read again when its stream ends and, until it is settled, every second. */
export function useTaskRecord(id: string | null) {
  const { value, again } = useRequest(() => (id === null ? null : window.tavik.tasks.get(id)), [id])

  // The sheet stays open while the record of another task is on its way.
  const [last, setLast] = useState<Task | null>(null)
  if (value !== undefined && value !== last) setLast(value)
  const task = id === null ? null : (value ?? last)

  const status = task?.status
  const isWritten = status === 'running' || status === 'draft'
  useEffect(() => {
    if (id === null) return
    return window.tavik.onTaskStream(({ taskId, done }) => {
      if (taskId === id && (done || !isWritten)) void again()
    })
  }, [id, isWritten, again])

  const unsettled = status !== undefined && !SETTLED.includes(status)
  useEffect(() => {
    if (!unsettled) return
    const timer = setInterval(again, LOOK_AGAIN_MS)
    return () => clearInterval(timer)
  }, [unsettled, again])

  return { task, again }
}
