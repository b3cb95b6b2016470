import { getWorkflowSteps } from '../../workflows/index.ts'
import type { CapabilityParams } from '../catalogue/index.ts'

/** The canvas asks for a label exactly when a connection leaves a decision. So it has to be known before. */
export function branchLabelFault({ workflow, fromStep, label }: CapabilityParams): string | undefined {
  const step = getWorkflowSteps(String(workflow)).find(each => each.id === fromStep)
  const decides = step?.nodeType === 'decision'
  if (decides && !label)
    return `'${step.name}' is a decision: give the label of the branch. Nothing was connected.`
  if (!decides && label) return `Only a connection that leaves a decision has a label. Nothing was connected.`
  return undefined
}
