/*
 * Connects the pages' requests to the approval functions; dismissing answers `{ ok: true }` even
 * for an unknown id, as the update then merely changes no row.
 */
import { handle } from '../../frame/messages/index.ts'
import { listApprovals, pendingCount } from './list.ts'
import { dismissAcquisitionSet, getAcquisitionSet } from './sets.ts'

export function registerApprovalHandlers(): void {
  handle('approvals:list', listApprovals)
  handle('approvals:pendingCount', pendingCount)
  handle('approvals:getAcquisitionSet', getAcquisitionSet)
  handle('approvals:dismissAcquisition', (id, reason) => {
    dismissAcquisitionSet(id, reason)
    return { ok: true }
  })
}
