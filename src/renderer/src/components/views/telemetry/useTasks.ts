import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { Task, TaskFilter } from '../../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../../contract/workspace.ts'
import { useRequest } from '../../../../shared/index.ts'
import { LOOK_AGAIN_MS, useTaskChanges } from '../../work/work.ts'
import { inOrder } from './taskState.ts'

const PIECE = 500

/** The records that have changed; null for one that is gone. */
type Changes = ReadonlyMap<string, Task | null>

/** All tasks in the order of the list. They are read once, piece by piece; then each that changes. */
export function useTasks() {
  const [tasks, setTasks] = useState<readonly Task[]>()
  const [whole, setWhole] = useState(false)
  const passed = useRef(0)

  const { error, underWay, again } = useRequest(async () => {
    const next = await list({ limit: PIECE, offset: passed.current })
    passed.current += next.length
    setTasks(last => changed(last ?? [], byId(next)))
    setWhole(next.length < PIECE)
  })
  useEffect(() => {
    if (underWay || (whole && !error)) return
    const timer = setTimeout(again, error ? LOOK_AGAIN_MS : 0)
    return () => clearTimeout(timer)
  }, [underWay, whole, error, again])

  const read = useCallback(async (ids: readonly string[]) => {
    const found = byId(await list({ ids }))
    const changes = new Map(ids.map(id => [id, found.get(id) ?? null]))
    setTasks(last => changed(last ?? [], changes))
  }, [])
  useTaskChanges(read)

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
