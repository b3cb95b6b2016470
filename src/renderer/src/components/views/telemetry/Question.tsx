import type { Task } from '../../../../../contract/index.ts'
import { isFailure } from '../../../../shared/index.ts'
import { counted } from '../../../lib/wording.ts'
import { Confirmation } from '../../layers/Confirmation.tsx'

/** What the user is about to delete: a task, a deleted task for good, or all of those. */
export type TaskQuestion =
  | { readonly act: 'delete' | 'purge'; readonly task: Task }
  | { readonly act: 'purge-all'; readonly tasks: readonly Task[] }

interface QuestionProps {
  question: TaskQuestion | null
  /** Called before the rows go. */
  onGone(ids: readonly string[]): void
  /** The records that have changed. */
  onDone(ids: readonly string[]): Promise<void>
  onClose(): void
}

export function Question({ question, onGone, onDone, onClose }: QuestionProps) {
  if (!question) return <Confirmation open={false} {...NOTHING} />
  const affected = 'tasks' in question ? question.tasks : [question.task]
  return (
    <Confirmation
      open
      {...wordingOf(question)}
      onConfirm={async () => {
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

function wordingOf(question: TaskQuestion) {
  if (question.act === 'purge-all') {
    return {
      regId: 'app.purge-all',
      title: `Delete ${counted(question.tasks.length, 'task')} for good?`,
      action: 'Delete all',
      children: <strong>Their requests and results can’t be brought back.</strong>,
    }
  }
  const { id, text, status, meta, workflowRunId } = question.task
  const task = `“${text.length > 120 ? `${text.slice(0, 120).trimEnd()}…` : text}”`
  if (question.act === 'purge') {
    return {
      regId: `app.purge.${id}`,
      title: 'Delete this task for good?',
      action: 'Delete for good',
      children: (
        <>
          {task} <strong>Its request and result can’t be brought back.</strong>
        </>
      ),
    }
  }
  // Media, services and workflows go on to their end.
  const isStopped = status === 'running' && !meta.providerUsed && !workflowRunId
  return {
    regId: `app.del.${id}`,
    title: 'Delete this task?',
    action: 'Delete',
    children: (
      <>
        {task} {isStopped && <strong>The agent is stopped in the middle of it. </strong>}
        You find it under Deleted and can restore it from there.
      </>
    ),
  }
}

async function carryOut(question: TaskQuestion) {
  const { ai, tasks } = window.tavik
  if (question.act === 'purge-all') return tasks.permanentDeleteAllDeleted()
  const { id, status } = question.task
  if (question.act === 'purge') return tasks.permanentDelete(id)
  if (status === 'running') await ai.cancel(id)
  return tasks.softDelete(id)
}
