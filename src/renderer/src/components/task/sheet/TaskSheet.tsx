/*
 * Connects the open task with the work its buttons start. `useTaskRecord` supplies the record and
 * `again`, which is called after an action so that the sheet catches up. Retries, released drafts
 * and refinements all pass through `follow`, which checks the agent, begins the work and moves the
 * sheet on to the new task. A retry that would repeat changes in a service first goes through the
 * `Confirmation`.
 */
import { useEffect, useState } from 'react'
import type { Task } from '../../../../../contract/index.ts'
import { C } from '../../../palette.ts'
import { openArtifact } from '../../artifact/openArtifact.ts'
import { Confirmation } from '../../layers/Confirmation.tsx'
import { gatherLiveTexts } from '../liveTexts.ts'
import { openInPlaceOf, openTask, useOpenTask } from '../openTask.ts'
import { mediaKind, mediaOrder, repeatOf, wishFor } from '../repeatTask.ts'
import { draftMedia, startMedia } from '../startMedia.ts'
import type { Started } from '../startTask.ts'
import { TaskDetailPanel } from './TaskDetailPanel.tsx'
import { useTaskRecord } from './useTaskRecord.ts'

/** The sheet of the task that was opened with `openTask`, with the actions of its buttons. */
export function TaskSheet() {
  const id = useOpenTask()
  const { task, again } = useTaskRecord(id)
  const repeat = task && repeatOf(task)
  const changed = task?.meta.changed ?? []
  const [isAsking, setAsking] = useState(false)
  // Runs once for as long as this is mounted, whichever task is open, so that a task opened midway
  // has its earlier text.
  useEffect(gatherLiveTexts, [])

  /** Has the task's agent begin, and shows the task that was started. It can be a new one. */
  async function follow(begin: () => Promise<Started>): Promise<Started> {
    // Comes before `begin`, so nothing is ordered for a deleted agent. The failure is returned
    // like that of any other start.
    if (task && !(await window.tavik.agents.get(task.agentId))) {
      const error = `${task.agentName} was deleted. Give this to another agent, in the bar above the tasks.`
      return { ok: false, error }
    }
    const started = await begin()
    // `id` is the task that was open when the button was pressed. If the sheet was closed in the
    // meantime, the new task doesn't open it again.
    if (started.taskId) openInPlaceOf(id, started.taskId)
    await again()
    return started
  }

  const retry = () => {
    // With nothing changed, the work is repeated at once. Otherwise this only opens the question,
    // and its `onConfirm` makes the same call.
    if (changed.length === 0) return repeat && follow(repeat)
    setAsking(true)
  }

  return (
    <>
      <TaskDetailPanel
        task={task}
        agentName={task?.agentName ?? ''}
        C={C}
        onClose={() => openTask(null)}
        onPreviewArtifact={path => openArtifact(path)}
        onRetry={repeat ? retry : undefined}
        onFlagIncorrect={async ({ id: taskId, agentId }, reason) => {
          const answer = await window.tavik.tasks.flagIncorrect({ taskId, agentId, reason })
          await again()
          return answer
        }}
        onDraftGenerate={async draft => {
          const prompt = await storedPrompt(draft)
          return follow(() =>
            startMedia(mediaKind(draft), { ...mediaOrder(draft), instruction: wishFor(draft), prompt }),
          )
        }}
        onDraftRefine={async (draft, instruction) => {
          const refinementContext = await storedPrompt(draft)
          const refinement = { instruction, refinementContext, wish: wishFor(draft) }
          // The refinement is spread last, so its fields win over those of the same name in the
          // old order.
          return follow(() =>
            draftMedia({ ...mediaOrder(draft), outputType: mediaKind(draft), ...refinement }),
          )
        }}
        onDraftCancel={async ({ id }) => {
          const answer = await window.tavik.tasks.softDelete(id)
          // Closes only if the draft was deleted. A refusal leaves the sheet open and goes back to
          // the caller.
          if (answer.ok) openTask(null)
          return answer
        }}
      />
      <Confirmation
        open={isAsking}
        regId="taskDetail.repeat"
        title="Do all of it again?"
        action="Do it again"
        onConfirm={() => repeat && follow(repeat)}
        onClose={() => setAsking(false)}
      >
        {changed.join(' ')} <strong>That would be done a second time.</strong>
      </Confirmation>
    </>
  )
}

/**
 * The result of a draft as it is stored. The sheet can show a prompt that was only just written, before its record has
 * arrived here.
 */
const storedPrompt = async ({ id }: Task) => (await window.tavik.tasks.get(id))?.result ?? ''
