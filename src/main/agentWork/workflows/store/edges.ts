import { randomUUID } from 'node:crypto'
import type { EdgePatch, NewEdgeInput, StepEdge } from '../../../../contract/index.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { table, value } from '../../../frame/storage/index.ts'
import { getWorkflowStep } from './steps.ts'
import { getWorkflow } from './workflows.ts'

const edges = table<StepEdge>('workflow_step_edges', {
  id: value(),
  fromStepId: value(),
  toStepId: value(),
  toWorkflowId: value(),
  branchLabel: value(),
})

export function addStepEdge(input: NewEdgeInput): StepEdge {
  requireEnds(input)
  return edges.insert({ ...input, id: randomUUID() })
}

export const listStepEdges = (fromStepId: string): StepEdge[] => edges.where({ fromStepId }, 'ORDER BY rowid')

/** All connections between a workflow's steps, in the order in which they were drawn. */
export const listWorkflowEdges = (workflowId: string): StepEdge[] =>
  edges.all('WHERE from_step_id IN (SELECT id FROM workflow_steps WHERE workflow_id = ?) ORDER BY rowid', [
    workflowId,
  ])

export function updateStepEdge(id: string, patch: EdgePatch): StepEdge | null {
  requireEnds(patch)
  return edges.update(id, patch)
}

export const deleteStepEdge = (id: string): boolean => edges.remove(id)

/** Fails if one of the steps is gone. The database would also refuse that, but without a sentence for the user. */
function requireEnds({ fromStepId, toStepId, toWorkflowId }: Partial<NewEdgeInput>): void {
  const steps = [fromStepId, toStepId].filter(id => typeof id === 'string')
  if (!steps.every(getWorkflowStep)) {
    throw new ExplainedError('The steps could not be connected: one of them no longer exists.')
  }
  if (toWorkflowId && !getWorkflow(toWorkflowId)) {
    throw new ExplainedError('The step could not be connected: that workflow no longer exists.')
  }
}
