import type { StepEdge, Workflow, WorkflowStep } from '../../../../../../contract/index.ts'
import { workflowTitle } from '../../../../../../contract/naming.ts'
import { Sel } from '../form/fields.tsx'

/** Where a connection leads. The choices for the other modes are kept, but only that for this mode counts. */
export interface Target {
  readonly mode: 'none' | 'step' | 'workflow'
  readonly stepId: string
  readonly workflowId: string
}

export const targetOf = (edge: StepEdge | undefined): Target => ({
  mode: edge?.toStepId ? 'step' : edge?.toWorkflowId ? 'workflow' : 'none',
  stepId: edge?.toStepId ?? '',
  workflowId: edge?.toWorkflowId ?? '',
})

export const endsOf = ({
  mode,
  stepId,
  workflowId,
}: Target): Pick<StepEdge, 'toStepId' | 'toWorkflowId'> => ({
  toStepId: (mode === 'step' && stepId) || null,
  toWorkflowId: (mode === 'workflow' && workflowId) || null,
})

interface TargetSelectProps {
  target: Target
  step: WorkflowStep
  steps: readonly WorkflowStep[]
  allWorkflows: readonly Workflow[]
  /** The ids of the two controls: for a step and for a workflow. */
  regIds: readonly [step: string, workflow: string]
  /** Their texts while nothing is chosen. */
  nothing: readonly [step: string, workflow: string]
  onChange(target: Target): void
}

/** The list of other steps or workflows. If the connection ends here, there is none. */
export function TargetSelect(props: TargetSelectProps) {
  const { target, step, steps, allWorkflows, regIds, nothing, onChange } = props
  if (target.mode === 'none') return null
  if (target.mode === 'step') {
    return (
      <Sel
        regId={regIds[0]}
        label="Step"
        value={target.stepId}
        onChange={stepId => onChange({ ...target, stepId })}
      >
        <option value="">{nothing[0]}</option>
        {steps
          .filter(({ id }) => id !== step.id)
          .map(({ id, name, stepOrder, nodeType }) => (
            <option key={id} value={id}>
              {name || `#${stepOrder} ${nodeType}`}
            </option>
          ))}
      </Sel>
    )
  }
  return (
    <Sel
      regId={regIds[1]}
      label="Workflow"
      value={target.workflowId}
      onChange={workflowId => onChange({ ...target, workflowId })}
    >
      <option value="">{nothing[1]}</option>
      {allWorkflows
        .filter(({ id }) => id !== step.workflowId)
        .map(workflow => (
          <option key={workflow.id} value={workflow.id}>
            {workflowTitle(workflow)}
          </option>
        ))}
    </Sel>
  )
}
