/*
 * Connects the page's messages with the dispatcher, so that a page can start and cancel tasks, and
 * registers saveWritten to be run at the end.
 */
import { handle } from '../../frame/messages/index.ts'
import { saveAtTheEnd } from '../../frame/window/index.ts'
import { cancelTask } from '../../frame/work/index.ts'
import { runAiDispatch } from './run.ts'
import { saveWritten } from './written.ts'

export function registerDispatchHandlers(): void {
  handle('ai:dispatch', (taskId, agentId, text, providerId, model, tools, projectId) =>
    runAiDispatch({ taskId, agentId, text, providerId, model, tools, projectId }),
  )
  handle('ai:cancel', cancelTask)
  saveAtTheEnd(saveWritten)
}
