import { broadcastToRenderer } from '../../frame/messages/index.ts'

/**
 * Tells the pages to ask again for what waits for the user. Has to be called when an entry is added or settled, except
 * for tasks.
 */
export const approvalsChanged = (): void => broadcastToRenderer('approvals:changed')
