import type { Task } from '../../../../contract/index.ts'

/** Where the task stands in its workflow, if it belongs to one. */
export const stepOf = ({ workflowStepOrder, meta }: Task): string | undefined =>
  meta.step && `step ${workflowStepOrder} of ${meta.step.workflowName}`
