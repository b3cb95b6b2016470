import type { Workflow, WorkflowStep } from '../../contract/index.ts'

/** Workflows aren't part of the system yet, so there are none to name. */
export const listWorkflows = (): Workflow[] => []
export const getWorkflowSteps = (_workflowId: string): WorkflowStep[] => []
