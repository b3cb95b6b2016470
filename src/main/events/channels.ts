import { handle } from '../messages/index.ts'
import { clearEvents, listEvents } from './store.ts'

export function registerEventHandlers(): void {
  handle('event:list', (workspaceId, limit, query) => listEvents(workspaceId, limit, query))
  handle('event:clear', workspaceId => {
    clearEvents(workspaceId)
    return true
  })
}
