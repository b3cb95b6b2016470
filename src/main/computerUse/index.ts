import type { ClassGrant } from '../../contract/index.ts'

export { registerComputerUseHandlers } from './channels.ts'
export { computeGateDecision } from './rules.ts'

export interface ActiveTaskInfo {
  readonly taskId: string
  readonly goal: string
  readonly targetApp: string
}

/** Computer use isn't part of the system yet, so no task of it can be under way. */
export const isTaskActive = (): boolean => false
export const getActiveTaskInfo = (): ActiveTaskInfo | null => null

/** Only a task of computer use gives standing permissions, so there are none to list or to take back. */
export const listClassGrants = (_workspaceId: string): ClassGrant[] => []
export const revokeClassGrant = (_id: string): boolean => false
