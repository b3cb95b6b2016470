import { broadcastToRenderer } from '../messages/index.ts'

/** Has the pages look at what waits again. Whatever brings or settles an entry calls it, except for tasks. */
export const approvalsChanged = (): void => broadcastToRenderer('approvals:changed')
