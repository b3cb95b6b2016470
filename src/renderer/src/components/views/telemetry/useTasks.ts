import { useCallback, useEffect, useMemo, useState } from 'react'
import type { Task, TaskFilter } from '../../../../../contract/index.ts'
import { useLatest, useRequest } from '../../../../shared/index.ts'
import { inOrder, UNSETTLED } from './taskState.ts'

const LOOK_AGAIN_MS = 1000
const PIECE = 500
const RECENT = 20

/** The records that have changed; null for one that is gone. */
type Changes = ReadonlyMap<string, Task | null>

/**
 * All tasks in the order of the list. They are read once, piece by piece; then only the newest and those at work are looked at
 * every second, and a task whose stream ends at once.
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
    const known = latest.current ?? []
    if (!whole) {
      const next = await list({ limit: PIECE, offset: known.length })
      setTasks(last => changed(last ?? [], byId(next)))
      return setWhole(next.length < PIECE)
    }
    const filters = [{ limit: RECENT }, ...UNSETTLED.map(status => ({ status }))]
    const seen = byId((await Promise.all(filters.map(list))).flat())
    apply(seen)
    const ended = known.filter(({ id, status }) => UNSETTLED.includes(status) && !seen.has(id))
    await read(ended.map(({ id }) => id))
  })
  useEffect(() => {
    if (underWay) return
    const timer = setTimeout(again, whole || error ? LOOK_AGAIN_MS : 0)
    return () => clearTimeout(timer)
  }, [underWay, whole, error, again])

  useEffect(
    () =>
      window.tavik.onTaskStream(({ taskId, done }) => {
        // If that fails, the next look says why.
        if (done) read([taskId]).catch(() => {})
      }),
    [read],
  )

  const ordered = useMemo(() => tasks && inOrder(tasks), [tasks])
  return { tasks: ordered, whole, error, read }
}

const list = (filter: TaskFilter) => window.tavik.tasks.list('ws-default', { ...filter, brief: true })

const byId = (tasks: readonly Task[]): Changes => new Map(tasks.map(task => [task.id, task]))

/** The same list when nothing that it shows is different, so that nothing is drawn anew. */
function changed(tasks: readonly Task[], changes: Changes): readonly Task[] {
  const added = new Map(changes)
  let isSame = true
  const next = tasks.flatMap(task => {
    const newer = changes.get(task.id)
    added.delete(task.id)
    if (newer === undefined || (newer && looksSame(task, newer))) return task
    isSame = false
    return newer ?? []
  })
  const fresh = [...added.values()].filter(task => task !== null)
  return isSame && fresh.length === 0 ? tasks : [...fresh, ...next]
}

const SHOWN = ['status', 'text', 'startedAt', 'completedAt', 'error', 'flagged'] as const

const looksSame = (a: Task, b: Task) => SHOWN.every(field => a[field] === b[field])
