import { createContext, useContext, useEffect, useMemo } from 'react'
import type { Task, TaskStatus } from '../../../../contract/index.ts'
import { useRequest } from '../../../shared/index.ts'

/** What an agent does now: the start of the work that has run longest, or what waits for the user. */
export interface Work {
  readonly since: string | null
  readonly waits: boolean
}

const AT_WORK: readonly TaskStatus[] = ['running', 'paused_approval', 'paused_decision']
const LOOK_AGAIN_MS = 1000
const IDLE: Work = { since: null, waits: false }

/** Asks for the tasks at work, never more than a second old. */
export function useTasksAtWork() {
  const { value, error, again } = useRequest(() =>
    Promise.all(AT_WORK.map(status => window.tavik.tasks.list('ws-default', { status, brief: true }))),
  )
  useEffect(() => {
    const timer = setInterval(again, LOOK_AGAIN_MS)
    return () => clearInterval(timer)
  }, [again])

  return useMemo(() => {
    const tasks = value?.flat() ?? []
    const byAgent = workByAgent(tasks)
    const running = tasks.filter(task => task.status === 'running').length
    return {
      of: (agentId: string) => byAgent.get(agentId) ?? IDLE,
      running,
      waiting: tasks.length - running,
      error,
    }
  }, [value, error])
}

export const WorkContext = createContext<ReturnType<typeof useTasksAtWork> | null>(null)

/** Who works and who waits. */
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
    if (status !== 'running') work.set(agentId, { since, waits: true })
    else work.set(agentId, { since: since && since < started ? since : started, waits })
  }
  return work
}
