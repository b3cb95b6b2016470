import type { PlatformTaskRequest, PromptDraftRequest, Task } from '../../../../contract/index.ts'
import { startInService } from './startInService.ts'
import { draftMedia, type MediaKind, type MediaOrder, startMedia } from './startMedia.ts'
import { dispatchTask, type Started } from './startTask.ts'

/**
 * A function that does a task's work again. Null for steps of workflows, which only their workflow can repeat. Media,
 * drafts and work in services get a new task.
 */
export function repeatOf(task: Task): (() => Promise<Started>) | null {
  const { meta, workflowRunId } = task
  if (workflowRunId) return null
  if (/^(platform|mcp):/.test(meta.providerUsed ?? '')) return repeatInService(task)
  if (!meta.outputType) return () => dispatchTask(task)
  const kind = mediaKind(task)
  const order = mediaOrder(task)
  if (!meta.isDraft) return () => startMedia(kind, order)
  const { refinementContext, wish } = meta as unknown as PromptDraftRequest
  return () => draftMedia({ ...order, outputType: kind, refinementContext, wish })
}

/**
 * Repeats a task in a connected service. If nobody knows whether the first try was carried out, this can't be done with
 * a button.
 */
function repeatInService({ agentId, text: instruction, projectId, meta }: Task) {
  const { platformId, platformCredentialId, capabilityId, providerId, model } =
    meta as Partial<PlatformTaskRequest>
  if (!platformId || !platformCredentialId || meta.unanswered) return null
  const place = { platformId, platformCredentialId, capabilityId }
  return () => startInService({ agentId, instruction, projectId, providerId, model, ...place })
}

/** The order with which a task for media was begun. */
export function mediaOrder({ agentId, text: instruction, projectId, meta }: Task): MediaOrder {
  const { providerId, sourceImagePath, durationSeconds, aspectRatio, ...asked } =
    meta as unknown as MediaOrder
  // In earlier versions, the task's text was the draft's prompt.
  const prompt = asked.prompt ?? (meta.isDrafted ? instruction : undefined)
  const details = { sourceImagePath, durationSeconds, aspectRatio }
  return { agentId, instruction, projectId, prompt, providerId, ...details }
}

/** What the user has asked for at first, even if the draft was changed since. */
export const wishFor = ({ text, meta }: Task): string => (meta as unknown as PromptDraftRequest).wish ?? text

/** The kind of a task's media. Other tasks have none. */
export const mediaKind = ({ meta }: Task) => meta.outputType as MediaKind
