/*
 * Ties listing and counting approvals, and reading and dismissing acquisitions, to their request
 * channels.
 */
import { request } from './members.ts'

export const approvals = {
  list: request('approvals:list'),
  pendingCount: request('approvals:pendingCount'),
  getAcquisitionSet: request('approvals:getAcquisitionSet'),
  dismissAcquisition: request('approvals:dismissAcquisition'),
}
