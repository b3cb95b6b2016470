import { useEffect, useState } from 'react'
import type { Task } from '../../../../../contract/index.ts'
import { useRequest } from '../../../../shared/index.ts'
import { useTaskChanges } from '../../work/work.ts'

/** The stored record of a task. It is read again when its stream ends and when it changes. */
export function useTaskRecord(id: string | null) {
  const { value, again } = useRequest(() => (id === null ? null : window.tavik.tasks.get(id)), [id])

  // The last record is shown until the next one has been read, so that the sheet stays open.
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

  useTaskChanges(async changed => {
    if (id !== null && changed.includes(id)) await again()
  })

  return { task, again }
}
