import { createContext, useContext, useEffect, useMemo } from 'react'
import type { Task, TaskStatus } from '../../../../contract/index.ts'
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

/** Reads tasks that have changed. There is only one request at a time, and it is repeated if it fails. */
export function useTaskChanges(read: (ids: readonly string[]) => Promise<void>): void {
  const latestRead = useLatest(read)
  useEffect(() => {
    let isReading = false
    const changed = new Set<string>()
    return window.tavik.tasks.onChanged(async ids => {
      for (const id of ids) changed.add(id)
      if (isReading) return
      isReading = true
      while (changed.size > 0) {
        const next = [...changed]
        changed.clear()
        try {
          await latestRead.current(next)
        } catch {
          for (const id of next) changed.add(id)
          await sleep(LOOK_AGAIN_MS)
        }
      }
      isReading = false
    })
  }, [latestRead])
}

/** The tasks that aren't finished. They are read again whenever a task changes. */
export function useTasksAtWork() {
  const { value, error, underWay, again } = useRequest(() =>
    Promise.all(UNSETTLED.map(status => window.tavik.tasks.list(DEFAULT_WS_ID, { status, brief: true }))),
  )
  useTaskChanges(again)
  useEffect(() => {
    if (underWay || !error) return
    const timer = setTimeout(again, LOOK_AGAIN_MS)
    return () => clearTimeout(timer)
  }, [underWay, error, again])

  return useMemo(() => {
    const tasks = value?.flat() ?? []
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
