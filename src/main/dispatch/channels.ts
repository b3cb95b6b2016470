import { app } from 'electron'
import { handle } from '../messages/index.ts'
import { cancelTask } from '../work/index.ts'
import { runAiDispatch } from './run.ts'
import { saveWritten } from './written.ts'

export function registerDispatchHandlers(): void {
  handle('ai:dispatch', (taskId, agentId, text, providerId, model, tools, projectId) =>
    runAiDispatch({ taskId, agentId, text, providerId, model, tools, projectId }),
  )
  handle('ai:cancel', cancelTask)
  app.on('will-quit', saveWritten)
}
