import { useEffect, useMemo, useRef } from 'react'
import type { Task } from '../../../../../contract/index.ts'
import { onControlWanted, useLatest } from '../../../../shared/index.ts'
import { isBeingRead } from '../../../lib/player/reading.ts'
import styles from './TaskList.module.css'
import { type TaskActs, TaskRow } from './TaskRow.tsx'
import { whyNotGoingOn } from './taskState.ts'
import { useDrawnRows } from './useDrawnRows.ts'

interface TaskListProps extends TaskActs {
  tasks: readonly Task[]
  /** The name of the list for screen readers and the chief. It says which tasks are listed. */
  label: string
  /** The number of all tasks, including those that aren't read yet. */
  count: number
  /** Whether all tasks were read. */
  isWhole: boolean
  /** The names of the projects by their ids. */
  projects: ReadonlyMap<string, string>
  /** By task: what the agent is writing. */
  lines: ReadonlyMap<string, string>
  /** Called when the chief is looking for a task that isn't in this list. */
  onWanted(taskId: string): void
  /** Reads more tasks. Undefined if there are no more, or if they are being read already. */
  more: (() => unknown) | undefined
}

/** How many rows before the end more tasks are read. */
const AHEAD = 50

const ROW = 56
const LINE = 20

/** The most rows that are drawn for the chief. The text that it reads at once has no room for more. */
const MOST_READ = 1000

/** The list of tasks. Only the rows in sight are on the page, so it can have any length. */
export function TaskList({
  tasks,
  label,
  count,
  isWhole,
  projects,
  lines,
  onWanted,
  more,
  ...acts
}: TaskListProps) {
  const list = useRef<HTMLUListElement>(null)
  const isRead = isBeingRead.useValue()
  const lineOf = (task: Task) =>
    whyNotGoingOn(task) || (task.status === 'running' && lines.get(task.id)) || ''
  // biome-ignore lint/correctness/useExhaustiveDependencies: the lines decide, not the function that reads them
  const heights = useMemo(() => tasks.map(task => (lineOf(task) ? ROW + LINE : ROW)), [tasks, lines])
  const { first, end, above, below, reveal } = useDrawnRows(list, heights, isRead ? MOST_READ : null)

  useEffect(() => {
    if (end + AHEAD >= tasks.length) more?.()
  }, [end, tasks.length, more])

  const bring = useLatest((controlId: string) => {
    const id = /^app\.(?:detail-task|del|restore|purge)\.(.+)$/.exec(controlId)?.[1]
    if (id === undefined) return
    const index = tasks.findIndex(task => task.id === id)
    if (index < 0) onWanted(id)
    else reveal(index)
  })
  useEffect(() => onControlWanted(id => bring.current(id)), [bring])

  return (
    <div className={styles.pane}>
      <ul
        ref={list}
        className={`plain ${styles.list}`}
        aria-label={label}
        aria-busy={isRead && !isWhole && tasks.length < MOST_READ}
      >
        <li role="presentation" style={{ height: above }} />
        {tasks.slice(first, end).map((task, index) => (
          <TaskRow
            key={task.id}
            task={task}
            place={first + index + 1}
            count={count}
            project={projects.get(task.projectId ?? '')}
            line={lineOf(task)}
            {...acts}
          />
        ))}
        <li role="presentation" style={{ height: below }} />
      </ul>
    </div>
  )
}
