import type { PromptDraftRequest, VideoRequest } from '../../../../contract/index.ts'
import { type Started, taskBegunBy } from './startTask.ts'

export type MediaKind = PromptDraftRequest['outputType']

/** `sourceImagePath`, `durationSeconds` and `aspectRatio` are for videos. */
export type MediaOrder = VideoRequest

/** Has a picture, speech or a video made as a task of an agent. Resolves once the task exists. */
export const startMedia = (kind: MediaKind, order: MediaOrder): Promise<Started> =>
  taskBegunBy(order.agentId, () => {
    const { generateImage, generateAudio, generateVideo } = window.tavik.trackB
    return { image: generateImage, audio: generateAudio, video: generateVideo }[kind](order)
  })

/**
 * Has a model write the full prompt for media first. The task is a draft, which the user changes or approves in its
 * sheet.
 */
export const draftMedia = (order: PromptDraftRequest): Promise<Started> =>
  taskBegunBy(order.agentId, () => window.tavik.trackB.draftGenerationPrompt(order))
