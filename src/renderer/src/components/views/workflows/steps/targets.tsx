import type { StepEdge, Workflow, WorkflowStep } from '../../../../../../contract/index.ts'
import { workflowTitle } from '../../../../../../contract/naming.ts'
import { Choice, Sel } from '../form/fields.tsx'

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
  /** The ids of the three controls: for the kind of its end, for a step and for a workflow. */
  regIds: readonly [mode: string, step: string, workflow: string]
  /** The texts of the last two while nothing is chosen. */
  nothing: readonly [step: string, workflow: string]
  /** What the button for a workflow says. */
  workflowText: string
  onChange(target: Target): void
}

/** Chooses where a connection leads: among other steps or workflows, or to the end. */
export function TargetSelect(props: TargetSelectProps) {
  const { target, step, steps, allWorkflows, regIds, nothing, onChange } = props
  const modes = [
    ['none', 'End'],
    ['step', 'Step'],
    ['workflow', props.workflowText],
  ] as const
  const isStep = target.mode === 'step'
  const all = isStep
    ? steps.map(({ id, name, stepOrder, nodeType }) => ({ id, text: name || `#${stepOrder} ${nodeType}` }))
    : allWorkflows.map(workflow => ({ id: workflow.id, text: workflowTitle(workflow) }))
  return (
    <>
      <Choice
        regId={regIds[0]}
        value={target.mode}
        options={modes}
        onChange={mode => onChange({ ...target, mode })}
      />
      {target.mode !== 'none' && (
        <Sel
          regId={regIds[isStep ? 1 : 2]}
          label={isStep ? 'Step' : 'Workflow'}
          value={isStep ? target.stepId : target.workflowId}
          onChange={id => onChange({ ...target, [isStep ? 'stepId' : 'workflowId']: id })}
        >
          <option value="">{nothing[isStep ? 0 : 1]}</option>
          {all
            .filter(({ id }) => id !== (isStep ? step.id : step.workflowId))
            .map(({ id, text }) => (
              <option key={id} value={id}>
                {text}
              </option>
            ))}
        </Sel>
      )}
    </>
  )
}
