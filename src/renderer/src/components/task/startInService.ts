import type { PlatformTaskRequest } from '../../../../contract/index.ts'
import { type Started, taskBegunBy } from './startTask.ts'

/** Has an agent do something in a connected service. Resolves once the task exists. */
export const startInService = (request: PlatformTaskRequest): Promise<Started> =>
  taskBegunBy(request.agentId, async () => {
    const { taskId } = await window.tavik.trackB.executePlatformTask(request)
    return { ok: true, taskId }
  })
