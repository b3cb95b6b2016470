import type { PromptDraftRequest, Task } from '../../../../contract/index.ts'
import { draftMedia, type MediaKind, type MediaOrder, startMedia } from './startMedia.ts'
import { dispatchTask, type Started } from './startTask.ts'

/**
 * What runs a task again as the same kind of work, or null for work that only its own service or workflow can
 * repeat. Media and drafts become a task of their own.
 */
export function repeatOf(task: Task): (() => Promise<Started>) | null {
  const { meta, workflowRunId } = task
  if (workflowRunId || meta.providerUsed?.startsWith('platform:')) return null
  if (!meta.outputType) return () => dispatchTask(task)
  const kind = mediaKind(task)
  const order = mediaOrder(task)
  if (!meta.isDraft) return () => startMedia(kind, order)
  const { refinementContext } = meta as unknown as PromptDraftRequest
  return () => draftMedia({ ...order, outputType: kind, refinementContext })
}

/** What a task for media was asked for with. */
export function mediaOrder({ agentId, text: instruction, projectId, meta }: Task): MediaOrder {
  const { isDrafted, sourceImagePath, durationSeconds, aspectRatio } = meta as unknown as MediaOrder
  return { agentId, instruction, projectId, isDrafted, sourceImagePath, durationSeconds, aspectRatio }
}

/** Only media have an output type in their record. */
export const mediaKind = ({ meta }: Task) => meta.outputType as MediaKind
