import type { Agent, StepEdge, Workflow, WorkflowStep } from '../../../../../../contract/index.ts'
import type { DrawingTools } from '../detail/useDrawing.ts'
import { ActionConfig } from './ActionConfig.tsx'
import { DecisionConfig } from './DecisionConfig.tsx'

export interface StepConfigProps {
  step: WorkflowStep
  steps: readonly WorkflowStep[]
  edges: readonly StepEdge[]
  agents: readonly Agent[]
  allWorkflows: readonly Workflow[]
  /** How many runs are working at the step, or wait there for the user. */
  runs: number
  /** Whether one of them is working. It goes on as it began. */
  isAtWork: boolean
  tools: Pick<DrawingTools, 'updateSteps' | 'deleteStep' | 'connect' | 'disconnect'>
  onDeleted(): void
}

/** The settings of the selected step. */
export const StepConfig = (props: StepConfigProps) =>
  props.step.nodeType === 'decision' ? <DecisionConfig {...props} /> : <ActionConfig {...props} />
