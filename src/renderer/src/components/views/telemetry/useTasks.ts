import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { Task, TaskFilter } from '../../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../../contract/workspace.ts'
import { useRequest } from '../../../../shared/index.ts'
import { LOOK_AGAIN_MS, useTaskChanges, useWork } from '../../work/work.ts'
import { FILTERS, type Filter, isIn, orderOf, tasksInOrder } from './taskState.ts'
import type { Found } from './useFound.ts'

const PIECE = 200

/** By id: records that have changed; null for one that was removed. */
type Changes = ReadonlyMap<string, Task | null>

interface Piece {
  readonly tasks: readonly Task[]
  readonly isLast: boolean
}

/** What has been read of a list. */
interface Read {
  readonly next: () => Promise<Piece>
  readonly tasks: readonly Task[]
  readonly whole: boolean
}

/**
 * The tasks for a filter and a search, in the order of the list. The newest are read first, and more when the user
 * comes to their end. Then only changed tasks are read. Until a new list is there, known tasks are shown.
 */
export function useTasks(filter: Filter, found: Found | null) {
  const query = found?.query
  // biome-ignore lint/correctness/useExhaustiveDependencies: what is new for the same words arrives as a change
  const next = useMemo(() => (found ? byIds([...found.ids]) : byTime(filter)), [filter, query])
  const [read, setRead] = useState<Read>()
  const wanted = useRef<readonly Task[]>([])

  const { error, underWay, again } = useRequest(async () => {
    const { tasks, isLast } = await next()
    setRead(last => {
      const known = last?.next === next ? last.tasks : wanted.current
      return { next, tasks: changed(known, byId(tasks)), whole: isLast }
    })
  }, [next])
  useEffect(() => {
    if (underWay || !error) return
    const timer = setTimeout(again, LOOK_AGAIN_MS)
    return () => clearTimeout(timer)
  }, [underWay, error, again])

  const refresh = useCallback(async (ids: readonly string[]) => {
    const current = byId(await list({ ids }))
    setRead(last => {
      if (!last) return last
      const known = new Set(last.tasks.map(({ id }) => id))
      const end = last.tasks.map(orderOf).toSorted()[0] ?? ''
      // A changed task that is older than those that were read is left out. It will come with its part of the list.
      const isShown = (task: Task) => last.whole || known.has(task.id) || orderOf(task) >= end
      const changes = ids.flatMap(id => {
        const task = current.get(id) ?? null
        return task === null || isShown(task) ? [[id, task] as const] : []
      })
      const tasks = changed(last.tasks, new Map(changes))
      return tasks === last.tasks ? last : { ...last, tasks }
    })
  }, [])
  useTaskChanges(refresh)

  /** Adds a task to the list, even if it is older than those that were read. */
  const bring = useCallback(async (id: string): Promise<Task | undefined> => {
    const [task] = await list({ ids: [id] })
    if (!task) return
    wanted.current = [task]
    setRead(last => last && { ...last, tasks: changed(last.tasks, byId([task])) })
    return task
  }, [])

  const { tasks: atWork } = useWork()
  const all = useMemo(() => {
    if (!read) return
    const known = new Set(read.tasks.map(({ id }) => id))
    // Tasks at work are added, even if they are older than the others, since they stand at the top.
    const tasks = [...read.tasks, ...atWork.filter(({ id }) => !known.has(id))]
    return found ? tasks.filter(({ id }) => found.ids.has(id)) : tasks
  }, [read, atWork, found])
  const tasks = useMemo(() => all && tasksInOrder(all.filter(task => isIn(filter, task))), [all, filter])
  const whole = read?.next === next && read.whole
  const more = useMemo(
    () => (whole || underWay || error ? undefined : again),
    [whole, underWay, error, again],
  )
  const foundCounts = useMemo(() => (found && whole && all ? countsOf(all) : undefined), [found, whole, all])
  return { tasks, whole, more, error, foundCounts, refresh, bring }
}

function byTime(filter: Filter): Read['next'] {
  const status = filter === 'all' ? undefined : filter
  let past: TaskFilter['past'] = null
  return async () => {
    const tasks = await list({ status, past, limit: PIECE })
    const last = tasks.at(-1)
    if (last) past = { id: last.id, at: last.completedAt ?? last.createdAt }
    return { tasks, isLast: tasks.length < PIECE }
  }
}

function byIds(ids: readonly string[]): Read['next'] {
  let passed = 0
  return async () => {
    const tasks = await list({ ids: ids.slice(passed, passed + PIECE) })
    passed += PIECE
    return { tasks, isLast: passed >= ids.length }
  }
}

const countsOf = (tasks: readonly Task[]) => {
  const count = (filter: Filter) => tasks.filter(task => isIn(filter, task)).length
  return Object.fromEntries(FILTERS.map(filter => [filter, count(filter)])) as Record<Filter, number>
}

/** The number of tasks in each state. */
export function useCounts() {
  const { value, again } = useRequest(() => window.tavik.tasks.count(DEFAULT_WS_ID))
  useTaskChanges(again)
  return useMemo(() => {
    if (!value) return
    const { deleted = 0, ...others } = value
    const all = Object.values(others).reduce((sum, count) => sum + count, 0)
    const { running = 0, done = 0, error = 0 } = others
    return { all, running, done, error, deleted }
  }, [value])
}

const list = (filter: TaskFilter) => window.tavik.tasks.list(DEFAULT_WS_ID, { ...filter, brief: true })

const byId = (tasks: readonly Task[]): ReadonlyMap<string, Task> =>
  new Map(tasks.map(task => [task.id, task]))

/**
 * Puts changes into the list. If nothing in it is different the same list is returned, so that it isn't drawn again.
 */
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

const SHOWN = ['status', 'text', 'startedAt', 'completedAt', 'error', 'flagged', 'waitsFor'] as const

const looksSame = (a: Task, b: Task) => SHOWN.every(field => a[field] === b[field])

/** Whether a record is out of date: a list can arrive late, and still have a task as running that has ended. */
const isOlder = (read: Task, known: Task) =>
  known.completedAt !== null && read.completedAt === null && read.startedAt === known.startedAt
