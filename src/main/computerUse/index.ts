export { registerComputerUseHandlers } from './channels.ts'
export { checkTasks } from './ending.ts'
export { computeGateDecision } from './rules.ts'
export { type ActiveTaskInfo, getActiveTaskInfo, initTopologyGuard, isTaskActive } from './task.ts'
