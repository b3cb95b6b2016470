import { useCallback, useEffect, useMemo, useState } from 'react'
import type { Task, TaskFilter } from '../../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../../contract/workspace.ts'
import { useLatest, useRequest } from '../../../../shared/index.ts'
import { useOpenTask } from '../../task/openTask.ts'
import { LOOK_AGAIN_MS, UNSETTLED, useTaskChanges, useWork } from '../../work/work.ts'
import { inOrder } from './taskState.ts'

const PIECE = 500
const RECENT = 20

/** The records that have changed; null for one that is gone. */
type Changes = ReadonlyMap<string, Task | null>

/**
 * All tasks in the order of the list. They are read once, piece by piece; then, whenever a task changes, only the newest
 * and those at work.
 */
export function useTasks() {
  const [tasks, setTasks] = useState<readonly Task[]>()
  const [whole, setWhole] = useState(false)
  const latest = useLatest(tasks)
  const apply = useCallback((changes: Changes) => setTasks(last => last && changed(last, changes)), [])

  const read = useCallback(
    async (ids: readonly string[]) => {
      const found = await Promise.all(ids.map(async id => [id, await window.tavik.tasks.get(id)] as const))
      apply(new Map(found))
    },
    [apply],
  )

  const { error, underWay, again } = useRequest(async () => {
    if (whole) return apply(byId(await list({ limit: RECENT })))
    const next = await list({ limit: PIECE, offset: latest.current?.length ?? 0 })
    setTasks(last => changed(last ?? [], byId(next)))
    setWhole(next.length < PIECE)
  })
  useEffect(() => {
    if (underWay || (whole && !error)) return
    const timer = setTimeout(again, error ? LOOK_AGAIN_MS : 0)
    return () => clearTimeout(timer)
  }, [underWay, whole, error, again])
  useTaskChanges(again, whole)
  // What has changed while the list was read.
  useEffect(() => {
    if (whole) void again()
  }, [whole, again])

  // If reading a single one fails, the next look says why.
  useEffect(
    () =>
      window.tavik.onTaskStream(({ taskId, done }) => {
        if (done) read([taskId]).catch(() => {})
      }),
    [read],
  )
  // In its sheet a task can be flagged, repeated or thrown away.
  const openId = useOpenTask()
  useEffect(() => {
    if (openId === null) return
    return () => void read([openId]).catch(() => {})
  }, [openId, read])
  const { tasks: atWork } = useWork()
  useEffect(() => {
    if (!whole) return
    const seen = byId(atWork)
    apply(seen)
    const ended = latest.current?.filter(({ id, status }) => UNSETTLED.includes(status) && !seen.has(id))
    if (ended?.length) read(ended.map(({ id }) => id)).catch(() => {})
  }, [whole, atWork, apply, read, latest])

  const ordered = useMemo(() => tasks && inOrder(tasks), [tasks])
  return { tasks: ordered, whole, error, read }
}

const list = (filter: TaskFilter) => window.tavik.tasks.list(DEFAULT_WS_ID, { ...filter, brief: true })

const byId = (tasks: readonly Task[]): Changes => new Map(tasks.map(task => [task.id, task]))

/** The same list when nothing that it shows is different, so that nothing is drawn anew. */
function changed(tasks: readonly Task[], changes: Changes): readonly Task[] {
  const added = new Map(changes)
  let isSame = true
  const next = tasks.flatMap(task => {
    const newer = changes.get(task.id)
    added.delete(task.id)
    if (newer === undefined || (newer && (looksSame(task, newer) || isOlder(newer, task)))) return task
    isSame = false
    return newer ?? []
  })
  const fresh = [...added.values()].filter(task => task !== null)
  return isSame && fresh.length === 0 ? tasks : [...fresh, ...next]
}

const SHOWN = ['status', 'text', 'startedAt', 'completedAt', 'error', 'flagged'] as const

const looksSame = (a: Task, b: Task) => SHOWN.every(field => a[field] === b[field])

/** A list that was read before the task ended can arrive after its end is known. */
const isOlder = (read: Task, known: Task) =>
  known.completedAt !== null && read.completedAt === null && read.startedAt === known.startedAt
