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
