import type { PlatformTaskRequest, PromptDraftRequest, Task } from '../../../../contract/index.ts'
import { startInService } from './startInService.ts'
import { draftMedia, type MediaKind, type MediaOrder, startMedia } from './startMedia.ts'
import { dispatchTask, type Started } from './startTask.ts'

/**
 * What runs a task again as the same kind of work, or null for work that only its own workflow can repeat.
 * Media, drafts and work in services become a task of their own.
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

/** What may have been carried out already isn't repeated by a press of a button. */
function repeatInService({ agentId, text: instruction, projectId, meta }: Task) {
  const { platformId, platformCredentialId, capabilityId, providerId } = meta as Partial<PlatformTaskRequest>
  if (!platformId || !platformCredentialId || meta.unanswered) return null
  const place = { platformId, platformCredentialId, capabilityId }
  return () => startInService({ agentId, instruction, projectId, providerId, ...place })
}

/** What a task for media was asked for with. */
export function mediaOrder({ agentId, text: instruction, projectId, meta }: Task): MediaOrder {
  const { providerId, sourceImagePath, durationSeconds, aspectRatio, ...asked } =
    meta as unknown as MediaOrder
  // Earlier versions named the task after its draft.
  const prompt = asked.prompt ?? (meta.isDrafted ? instruction : undefined)
  const details = { sourceImagePath, durationSeconds, aspectRatio }
  return { agentId, instruction, projectId, prompt, providerId, ...details }
}

/** What the user asked for, however often the draft was refined since. */
export const wishFor = ({ text, meta }: Task): string => (meta as unknown as PromptDraftRequest).wish ?? text

/** Only media have an output type in their record. */
export const mediaKind = ({ meta }: Task) => meta.outputType as MediaKind
