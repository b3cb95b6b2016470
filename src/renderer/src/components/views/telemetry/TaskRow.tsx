/*
 * Draws one task of the list as a button that opens it, followed by the acts its status allows:
 * restoring or deleting for good if it is deleted, otherwise only deleting. What is shown comes
 * from the task through helpers such as `lookOfTask` and `remarksOn`, while the acts go back to
 * the parent as callbacks. The row keeps no state of its own. Being memoized, it is drawn again
 * only when a prop changes or one of its hooks asks for it.
 */
import { memo } from 'react'
import type { Task } from '../../../../../contract/index.ts'
import { titleOf } from '../../../../../contract/naming.ts'
import { workOfTask } from '../../../../../contract/workOf.ts'
import { Icon, RegButton, RegClickable, StateGlyph } from '../../../../shared/index.ts'
import { useToday } from '../../../lib/today.ts'
import { shortTitle } from '../../../lib/wording.ts'
import { Elapsed } from '../../controls/Elapsed.tsx'
import { openTask, useIsOpenTask } from '../../task/openTask.ts'
import { placeInWorkflow } from '../../task/stepOf.ts'
import styles from './TaskList.module.css'
import { lookOfTask, remarksOn, timeOfTask } from './taskState.ts'

/**
 * A row hands its task back with each call, so a parent can give the same functions to all rows.
 */
export interface TaskActs {
  onDelete(task: Task): void
  /**
   * Its result is returned to the button that was pressed, so it may be the promise of an action
   * under way.
   */
  onRestore(task: Task): unknown
  onPurge(task: Task): void
}

interface TaskRowProps extends TaskActs {
  task: Task
  /** The row's number, and the number of all rows. */
  place: number
  count: number
  /** The name of the task's project. If it has none, its workflow is shown. */
  project: string | undefined
  /** What the agent is writing, or why the task isn't going on. */
  line: string
}

/** How much of a request a row has. It can be a whole document. */
const TITLE_LENGTH = 300

export const TaskRow = memo(function TaskRow({
  task,
  place,
  count,
  project,
  line,
  onDelete,
  onRestore,
  onPurge,
}: TaskRowProps) {
  // The result is dropped. The call matters as a hook, since it can have the memoized row drawn
  // again while its props stay the same.
  useToday()
  const { id, status, startedAt, createdAt } = task
  // The word gives way to the elapsed time while the status is "running", and neither is shown for
  // a deleted task.
  const { state, word } = lookOfTask(task)
  const isDeleted = status === 'deleted'
  const isOpen = useIsOpenTask(id)
  const title = titleOf(task).slice(0, TITLE_LENGTH)
  // Tells the buttons of different rows apart in their labels, where the whole title would be too
  // long.
  const name = shortTitle(title)
  const time = timeOfTask(task)
  // A project takes precedence: with one, this stays undefined, so a row never shows both a
  // project and a workflow.
  const step = project ? undefined : placeInWorkflow(task)
  // Only these two states have a lamp. Another state finds no entry here, and the undefined
  // becomes an empty class below. A deleted task gets none, whatever its state.
  const lamp = isDeleted ? '' : { running: 'lamp', waiting: 'lamp waiting' }[state as string]

  return (
    <li
      className={`${styles.row} ${lamp ?? ''}`}
      data-state={isDeleted ? 'deleted' : state}
      aria-posinset={place}
      aria-setsize={count}
    >
      <RegClickable
        as="button"
        regId={`app.detail-task.${id}`}
        surface="telemetry"
        selected={isOpen}
        className={styles.open}
        title={title}
        onClick={() => openTask(id)}
      >
        <StateGlyph state={state} />
        <span className={styles.title} dir="auto" data-tvk-work-of={workOfTask(task)}>
          {title}
        </span>
        {!isDeleted && (
          <span className={styles.state}>
            {status === 'running' ? <Elapsed since={startedAt ?? createdAt} /> : word}
          </span>
        )}
        <span className={styles.details}>
          <bdi>{task.agentName}</bdi>
          {time && <span> · {time}</span>}
          {project && (
            <>
              <span className={styles.step}> · </span>
              <bdi>{project}</bdi>
            </>
          )}
          {step && (
            <>
              <span className={styles.step}> · {step.place}</span>
              <bdi data-tvk-work-of={step.workOf}>{step.workflow}</bdi>
            </>
          )}
          {remarksOn(task).map(remark => (
            <span key={remark} className={remark.startsWith('“') ? styles.deeds : undefined}>
              {` · ${remark}`}
            </span>
          ))}
        </span>
        {line && (
          <span className={styles.line} dir="auto" data-tvk-work-of={workOfTask(task)}>
            {line}
          </span>
        )}
      </RegClickable>
      {isDeleted ? (
        <span className={styles.acts}>
          <RegButton
            regId={`app.restore.${id}`}
            surface="telemetry"
            label={`Restore: ${name}`}
            className="button small"
            onClick={() => onRestore(task)}
          >
            Restore
          </RegButton>
          <RegButton
            regId={`app.purge.${id}`}
            surface="telemetry"
            label={`Delete for good: ${name}`}
            title="Delete for good"
            className={`icon-button ${styles.purge}`}
            onClick={() => onPurge(task)}
          >
            <Icon name="bin" size={16} />
          </RegButton>
        </span>
      ) : (
        <RegButton
          regId={`app.del.${id}`}
          surface="telemetry"
          label={`Delete task: ${name}`}
          title="Delete task"
          className={`icon-button ${styles.delete}`}
          onClick={() => onDelete(task)}
        >
          <Icon name="bin" size={16} />
        </RegButton>
      )}
    </li>
  )
})
