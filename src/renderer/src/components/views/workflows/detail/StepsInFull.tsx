/*
 * Writes out a workflow as text while it is being read: where a run begins, then each step in its
 * order with its agent, its instruction and the places it leads to. The steps and lines are first
 * indexed by id and by origin, and the list is drawn from those lookups. At other times, or
 * without steps, it renders nothing.
 */
import type { StepEdge, WorkflowStep } from '../../../../../../contract/index.ts'
import { isFromTrigger } from '../../../../../../contract/lines.ts'
import { isBeingRead } from '../../../../lib/player/reading.ts'
import type { Graph } from '../canvas/graph.ts'
import styles from './WorkflowDetail.module.css'

/**
 * Each step's whole instruction, and where it leads, for the chief while it reads: the canvas only has names. Each line
 * break counts, since the chief may write the instruction anew.
 */
export function StepsInFull(graph: Pick<Graph, 'steps' | 'edges' | 'agents' | 'allWorkflows'>) {
  const { steps, edges, agents, allWorkflows } = graph
  const isRead = isBeingRead.useValue()
  // This stays below the hook, since React needs the same hooks in each render.
  if (!isRead || steps.length === 0) return null
  // toSorted makes a copy, so the array from the props keeps its order for the others who use it.
  const ordered = steps.toSorted((a, b) => a.stepOrder - b.stepOrder)
  const byId = new Map(steps.map(step => [step.id, step]))
  // A step that no line leaves has no entry here, hence the optional call where the ways are
  // drawn.
  const ways = Map.groupBy(edges, ({ fromStepId }) => fromStepId)
  const led = new Set(edges.map(({ toStepId }) => toStepId))
  const agentOf = ({ agentId }: WorkflowStep) => agents.find(({ id }) => id === agentId)?.name ?? 'nobody yet'

  // One sentence for a line, such as “With “Yes”, it leads to step” and then “3. Send”. A line
  // that leads to neither a known step nor a known workflow gives null, as with an answer that
  // ends the run.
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
      <p>A run begins with:</p>
      {edges.filter(isFromTrigger).map(({ id, toStepId }) => {
        // A line from the trigger whose step isn't among the steps shows nothing.
        const step = byId.get(toStepId ?? '')
        return step && <NamedStep key={id} step={step} />
      })}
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
            {!led.has(step.id) && <span>Not connected, so it doesn’t run.</span>}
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
