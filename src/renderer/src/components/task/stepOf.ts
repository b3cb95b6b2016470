import type { Task } from '../../../../contract/index.ts'

/** Where the task stands in its workflow, if it belongs to one. The name has a direction of its own. */
export const stepOf = ({ workflowStepOrder, meta }: Task) =>
  meta.step && { place: `step ${workflowStepOrder} of `, workflow: meta.step.workflowName }
