import type { StepEdge, WorkflowStep } from '../../../../../../contract/index.ts'
import { isBeingRead } from '../../../../lib/player/reading.ts'
import type { Graph } from '../canvas/graph.ts'
import { rootsOf, waysBetweenSteps } from '../canvas/layout.ts'
import styles from './WorkflowDetail.module.css'

/**
 * Each step's whole instruction, and where it leads, for the chief while it reads: the canvas only has names. Each line
 * break counts, since the chief may write the instruction anew.
 */
export function StepsInFull({
  steps,
  edges,
  agents,
  allWorkflows,
}: Omit<Graph, 'workflow' | 'selectedId' | 'live' | 'waiting'>) {
  const isRead = isBeingRead.useValue()
  if (!isRead || steps.length === 0) return null
  const ordered = steps.toSorted((a, b) => a.stepOrder - b.stepOrder)
  const byId = new Map(steps.map(step => [step.id, step]))
  const ways = Map.groupBy(edges, ({ fromStepId }) => fromStepId)
  const agentOf = ({ agentId }: WorkflowStep) => agents.find(({ id }) => id === agentId)?.name ?? 'nobody yet'

  const target = ({ id, toStepId, toWorkflowId, branchLabel }: StepEdge) => {
    const step = byId.get(toStepId ?? '')
    const other = allWorkflows.find(workflow => workflow.id === toWorkflowId)
    if (!step && !other) return null
    return (
      <div key={id}>
        <span>{`${branchLabel ? `With “${branchLabel}”, it` : 'It'} leads to ${step ? 'step' : 'the workflow'}`}</span>
        {step ? <NamedStep step={step} /> : <span>{other?.name}</span>}
      </div>
    )
  }
  return (
    <div className={styles.inFull}>
      {edges.length === 0 ? (
        <p>No connection is drawn, so the steps run in this order, each with the result of the one before:</p>
      ) : (
        <>
          <p>A run begins with:</p>
          {rootsOf(ordered, waysBetweenSteps(steps, edges)).map(step => (
            <NamedStep key={step.id} step={step} />
          ))}
        </>
      )}
      <ol aria-label="All steps">
        {ordered.map(step => (
          <li key={step.id}>
            <NamedStep step={step} />
            <span>{`Done by ${agentOf(step)}.`}</span>
            <textarea
              readOnly
              tabIndex={-1}
              aria-label="Its whole instruction"
              data-tvk-work-of={step.agentId}
              value={step.instructionTemplate}
            />
            {ways.get(step.id)?.map(target)}
          </li>
        ))}
      </ol>
    </div>
  )
}

const NamedStep = ({ step: { stepOrder, name, agentId } }: { step: WorkflowStep }) => (
  <span data-tvk-work-of={agentId}>{`${stepOrder}. ${name}`}</span>
)
