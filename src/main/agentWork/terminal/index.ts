import { handle } from '../../frame/messages/index.ts'
import { askAndExecute, declineCommand, listCommandAudit, runTerminalCommand } from './gate.ts'

export { whyForbidden } from './gate.ts'

export function registerTerminalHandlers(): void {
  handle('terminal:run', runTerminalCommand)
  // The page's own request is ignored. What runs is the command that was stored under this id.
  handle('terminal:approve', (_request, auditId) => askAndExecute(auditId))
  handle('terminal:decline', auditId => {
    declineCommand(auditId)
    return { success: true }
  })
  handle('terminal:audit', listCommandAudit)
}
