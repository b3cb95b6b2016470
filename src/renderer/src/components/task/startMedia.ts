import type { MediaTaskResult, PromptDraftRequest, VideoRequest } from '../../../../contract/index.ts'
import { DEFAULT_WS_ID } from '../../../../contract/workspace.ts'
import { failureSentence } from '../../../shared/index.ts'
import type { Started } from './startTask.ts'

export type MediaKind = PromptDraftRequest['outputType']

/** `sourceImagePath`, `durationSeconds` and `aspectRatio` are for videos. */
export type MediaOrder = VideoRequest

/** Has a picture, speech or a video made as a task of an agent. Answers once the task exists. */
export const startMedia = (kind: MediaKind, order: MediaOrder): Promise<Started> =>
  begun(order.agentId, () => {
    const { generateImage, generateAudio, generateVideo } = window.tavik.trackB
    return { image: generateImage, audio: generateAudio, video: generateVideo }[kind](order)
  })

/** Has a model write the full prompt for media first, as a draft that the user refines or releases in its sheet. */
export const draftMedia = (order: PromptDraftRequest): Promise<Started> =>
  begun(order.agentId, () => window.tavik.trackB.draftGenerationPrompt(order))

/** A media request is answered when its work is over. Its task is there before, as the agent's newest. */
async function begun(agentId: string, ask: () => Promise<MediaTaskResult | Started>): Promise<Started> {
  const newest = async () => (await window.tavik.tasks.list(DEFAULT_WS_ID, { agentId, limit: 1 }))[0]?.id
  const before = await newest()
  const answer = ask()
  // Whoever waits for it below hears of a failure; otherwise the task's record tells it.
  answer.catch(() => {})
  const taskId = await newest()
  if (taskId && taskId !== before) return { ok: true, taskId }
  const result = await answer
  if (result.ok) return { ok: true, taskId: result.taskId }
  return { ok: false, error: failureSentence(result) ?? '' }
}
