import type { Task } from '../../../../contract/index.ts'
import { ANYBODY } from '../../../../contract/workOf.ts'

/**
 * The place of a task in its workflow, if it belongs to one. The workflow's name is separate, since it can be written
 * from right to left.
 */
export const placeInWorkflow = ({ workflowStepOrder, meta }: Task) =>
  meta.step && {
    place: `step ${workflowStepOrder} of `,
    workflow: meta.step.workflowName,
    /** Set for studies, whose name says what is learnt. */
    workOf: meta.step.study && ANYBODY,
  }
