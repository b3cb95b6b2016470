import { useEffect } from 'react'
import type { Task } from '../../../../../contract/index.ts'
import { C } from '../../../palette.ts'
import { openArtifact } from '../../artifact/openArtifact.ts'
import { gatherLiveTexts } from '../liveTexts.ts'
import { openInPlaceOf, openTask, useOpenTask } from '../openTask.ts'
import { mediaKind, mediaOrder, repeatOf, wishFor } from '../repeatTask.ts'
import { draftMedia, startMedia } from '../startMedia.ts'
import type { Started } from '../startTask.ts'
import { TaskDetailPanel } from './TaskDetailPanel.tsx'
import { useTaskRecord } from './useTaskRecord.ts'

/** The sheet of the task that was opened with `openTask`, and what its buttons do to the record. */
export function TaskSheet() {
  const id = useOpenTask()
  const { task, again } = useTaskRecord(id)
  const repeat = task && repeatOf(task)
  useEffect(gatherLiveTexts, [])

  /** Shows what was started, which may be a task of its own. */
  async function follow(work: Promise<Started>): Promise<Started> {
    const started = await work
    if (started.taskId) openInPlaceOf(id, started.taskId)
    await again()
    return started
  }

  return (
    <TaskDetailPanel
      task={task}
      agentName={task?.agentName ?? ''}
      C={C}
      onClose={() => openTask(null)}
      onPreviewArtifact={path => openArtifact(path)}
      onRetry={repeat ? () => follow(repeat()) : undefined}
      onFlagIncorrect={async ({ id: taskId, agentId }, reason) => {
        const answer = await window.tavik.tasks.flagIncorrect({ taskId, agentId, reason })
        await again()
        return answer
      }}
      onDraftGenerate={async draft => {
        const prompt = await storedPrompt(draft)
        return follow(
          startMedia(mediaKind(draft), { ...mediaOrder(draft), instruction: wishFor(draft), prompt }),
        )
      }}
      onDraftRefine={async (draft, instruction) => {
        const refinementContext = await storedPrompt(draft)
        const refinement = { instruction, refinementContext, wish: wishFor(draft) }
        return follow(draftMedia({ ...mediaOrder(draft), outputType: mediaKind(draft), ...refinement }))
      }}
      onDraftCancel={async ({ id }) => {
        const answer = await window.tavik.tasks.softDelete(id)
        if (answer.ok) openTask(null)
        return answer
      }}
    />
  )
}

/** The sheet shows a prompt that has just been written before its record arrives here. */
const storedPrompt = async ({ id }: Task) => (await window.tavik.tasks.get(id))?.result ?? ''
