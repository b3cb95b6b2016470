import { createContext, useContext, useEffect, useMemo, useRef } from 'react'
import type { Task, TaskFilter, TaskStatus } from '../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../contract/workspace.ts'
import { useLatest, useRequest } from '../../../shared/index.ts'
import { sleep } from '../../lib/sleep.ts'

/**
 * What an agent is doing: when the longest of its running tasks has begun, and whether something waits for the user.
 */
export interface Work {
  readonly since: string | null
  readonly waits: boolean
}

/** The states in which a task waits for the user. */
export const WAITING: readonly TaskStatus[] = ['paused_approval', 'paused_decision']

/** The states of tasks that aren't finished. They go on by themselves, or when the user has decided. */
export const UNSETTLED: readonly TaskStatus[] = ['running', ...WAITING, 'waiting_join', 'pending']

/** If tasks couldn't be read, they are asked for again after this time. */
export const LOOK_AGAIN_MS = 1000

const IDLE: Work = { since: null, waits: false }

/** Reads again whenever that is wanted, but never twice at once. What is wanted meanwhile follows in one piece. */
export function oneAtATime(read: () => Promise<unknown>): () => Promise<void> {
  let isReading = false
  let isWanted = false
  return async () => {
    isWanted = true
    if (isReading) return
    isReading = true
    while (isWanted) {
      isWanted = false
      await read()
    }
    isReading = false
  }
}

/** Reads tasks that have changed. If that fails, it is repeated. */
export function useTaskChanges(read: (ids: readonly string[]) => Promise<void>): void {
  const latestRead = useLatest(read)
  useEffect(() => {
    const changed = new Set<string>()
    const readChanged = oneAtATime(async () => {
      const next = [...changed]
      changed.clear()
      try {
        await latestRead.current(next)
      } catch {
        for (const id of next) changed.add(id)
        await sleep(LOOK_AGAIN_MS)
        void readChanged()
      }
    })
    return window.tavik.tasks.onChanged(ids => {
      for (const id of ids) changed.add(id)
      void readChanged()
    })
  }, [latestRead])
}

const list = (filter: TaskFilter) => window.tavik.tasks.list(DEFAULT_WS_ID, { ...filter, brief: true })

/** The tasks that aren't finished. Hundreds can wait, so that after a change only the changed ones are read. */
export function useTasksAtWork() {
  const known = useRef<readonly Task[]>(null)
  const { value, error, underWay, again, replace } = useRequest(async () => {
    known.current = (await Promise.all(UNSETTLED.map(status => list({ status })))).flat()
    return known.current
  })
  useTaskChanges(async ids => {
    const changed = known.current && (await list({ ids }).catch(() => null))
    if (!known.current || !changed) return again()
    known.current = [
      ...changed.filter(({ status }) => UNSETTLED.includes(status)),
      ...known.current.filter(({ id }) => !ids.includes(id)),
    ]
    replace(known.current)
  })
  useEffect(() => {
    if (underWay || !error) return
    const timer = setTimeout(again, LOOK_AGAIN_MS)
    return () => clearTimeout(timer)
  }, [underWay, error, again])

  return useMemo(() => {
    const tasks = value ?? []
    const byAgent = workByAgent(tasks)
    return {
      tasks,
      of: (agentId: string) => byAgent.get(agentId) ?? IDLE,
      running: tasks.filter(({ status }) => status === 'running').length,
      error,
    }
  }, [value, error])
}

export const WorkContext = createContext<ReturnType<typeof useTasksAtWork> | null>(null)

/** Which agents are at work, and which wait for the user. */
export function useWork() {
  const work = useContext(WorkContext)
  if (!work) throw new Error('useWork is for the parts of the working layout.')
  return work
}

function workByAgent(tasks: readonly Task[]): ReadonlyMap<string, Work> {
  const work = new Map<string, Work>()
  for (const { agentId, status, startedAt, createdAt } of tasks) {
    const { since, waits } = work.get(agentId) ?? IDLE
    const started = startedAt ?? createdAt
    if (WAITING.includes(status)) work.set(agentId, { since, waits: true })
    if (status === 'running') work.set(agentId, { since: since && since < started ? since : started, waits })
  }
  return work
}
