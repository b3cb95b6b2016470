import type { PlatformTaskRequest } from '../../../../contract/index.ts'
import { begun, type Started } from './startTask.ts'

/** Has an agent do something in a connected service. Resolves once the task exists. */
export const startInService = (request: PlatformTaskRequest): Promise<Started> =>
  begun(request.agentId, async () => {
    const { taskId } = await window.tavik.trackB.executePlatformTask(request)
    return { ok: true, taskId }
  })
