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
  const { refinementContext } = meta as unknown as PromptDraftRequest
  return () => draftMedia({ ...order, outputType: kind, refinementContext })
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
  const { isDrafted, sourceImagePath, durationSeconds, aspectRatio } = meta as unknown as MediaOrder
  return { agentId, instruction, projectId, isDrafted, sourceImagePath, durationSeconds, aspectRatio }
}

/** Only media have an output type in their record. */
export const mediaKind = ({ meta }: Task) => meta.outputType as MediaKind
