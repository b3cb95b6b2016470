/*
 * Asks before tasks are deleted, or removed for good, and then does it. `wordingOf` and `carryOut`
 * both go by the question's `act`, so the text and the call have to be changed together. After the
 * call, rows are reported as gone only if it succeeded, while the report of changed tasks follows
 * either answer and is awaited before the dialog gets the answer.
 */
import type { Task } from '../../../../../contract/index.ts'
import { titleOf } from '../../../../../contract/naming.ts'
import { workOfTask } from '../../../../../contract/workOf.ts'
import { isFailure } from '../../../../shared/index.ts'
import { counted } from '../../../lib/wording.ts'
import { Confirmation } from '../../layers/Confirmation.tsx'
import { UNSETTLED } from '../../work/work.ts'

/** What the user is asked about: to delete a task, to remove a deleted one for good, or to remove all of these. */
export type TaskQuestion =
  | { readonly act: 'delete' | 'purge'; readonly task: Task }
  | { readonly act: 'purge-all'; readonly tasks: readonly Task[]; readonly count: number }

interface QuestionProps {
  question: TaskQuestion | null
  /** Called before the rows vanish. */
  onGone(ids: readonly string[]): void
  /** Called with the ids of the tasks that have changed. */
  onDone(ids: readonly string[]): Promise<void>
  onClose(): void
}

export function Question({ question, onGone, onDone, onClose }: QuestionProps) {
  // A closed dialog is drawn instead of nothing, so the component keeps its place in the tree
  // between questions. `NOTHING` fills its required props.
  if (!question) return <Confirmation open={false} {...NOTHING} />
  // Only the question about all deleted tasks has `tasks`, so this also tells the types apart.
  // These are the tasks reported to the callbacks, while the dialog's title uses `count`.
  const affected = 'tasks' in question ? question.tasks : [question.task]
  return (
    <Confirmation
      open
      {...wordingOf(question)}
      onConfirm={async () => {
        // Taken before the call, so both callbacks get the same ids.
        const ids = affected.map(({ id }) => id)
        const answer = await carryOut(question)
        if (!isFailure(answer)) onGone(ids)
        await onDone(ids)
        return answer
      }}
      onClose={onClose}
    />
  )
}

const NOTHING = { regId: '', title: '', action: '', children: null, onConfirm() {}, onClose() {} }

/**
 * Shown for a single task only if it has an artifact path, but whenever all are removed, without
 * looking at each.
 */
const FILES_STAY =
  'Files of results lie in “Deleted Artifacts” until you empty that under Settings → Backup → Run diagnostics.'

/**
 * Gives the dialog's texts and the id of its control. The question about all tasks returns first,
 * since the rest reads a single `task`.
 */
function wordingOf(question: TaskQuestion) {
  if (question.act === 'purge-all') {
    return {
      regId: 'app.purge-all',
      title: `Delete ${counted(question.count, 'task')} for good?`,
      action: 'Delete all',
      children: (
        <>
          <strong>They can’t be restored.</strong> What Memory has noted of them stays there. {FILES_STAY}
        </>
      ),
    }
  }
  const { id, status, meta, workflowRunId } = question.task
  // A title of up to 120 characters is shown whole. One of 121 is cut to 120, loses any space at
  // its end and gets an ellipsis.
  const request = titleOf(question.task)
  const task = (
    <span data-tvk-work-of={workOfTask(question.task)}>
      “{request.length > 120 ? `${request.slice(0, 120).trimEnd()}…` : request}”
    </span>
  )
  if (question.act === 'purge') {
    return {
      regId: `app.purge.${id}`,
      title: 'Delete this task for good?',
      action: 'Delete for good',
      children: (
        <>
          {task}
          <br />
          <strong>It can’t be restored.</strong> What Memory has noted of it stays there.{' '}
          {question.task.artifactPath && FILES_STAY}
        </>
      ),
    }
  }
  // Deleting an unsettled step of a workflow ends the whole run, which the user has to know
  // beforehand. This warning takes the place of the one about a running agent, so the two never
  // appear together.
  const isStep = workflowRunId !== null && UNSETTLED.includes(status)
  return {
    regId: `app.del.${id}`,
    title: 'Delete this task?',
    action: 'Delete',
    children: (
      <>
        {task}
        <br />
        {isStep && <strong>This ends the run of its workflow, {meta.step?.workflowName}. </strong>}
        {!isStep && status === 'running' && <strong>The agent is stopped in the middle of it. </strong>}
        You find it under Deleted and can restore it from there.
      </>
    ),
  }
}

/**
 * Removing all passes no ids, so it isn't limited to the tasks in the question. For a single task,
 * `purge` is final and `delete` leaves it restorable.
 */
async function carryOut(question: TaskQuestion) {
  const { tasks } = window.tavik
  if (question.act === 'purge-all') return tasks.permanentDeleteAllDeleted()
  const { id } = question.task
  return question.act === 'purge' ? tasks.permanentDelete(id) : tasks.softDelete(id)
}
