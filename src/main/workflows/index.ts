export { registerWorkflowHandlers } from './channels.ts'
export { getWorkflowSteps } from './store/steps.ts'
export { listWorkflows } from './store/workflows.ts'
