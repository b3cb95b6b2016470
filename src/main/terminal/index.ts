import { handle } from '../messages/index.ts'
import { askAndExecute, declineCommand, listCommandAudit, runTerminalCommand } from './gate.ts'

export { whyForbidden } from './gate.ts'

export function registerTerminalHandlers(): void {
  handle('terminal:run', runTerminalCommand)
  // What runs is what was stored, whatever a page sends beside its id.
  handle('terminal:approve', (_request, auditId) => askAndExecute(auditId))
  handle('terminal:decline', auditId => {
    declineCommand(auditId)
    return { success: true }
  })
  handle('terminal:audit', listCommandAudit)
}
