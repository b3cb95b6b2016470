import { randomUUID } from 'node:crypto'
import type { EdgePatch, NewEdgeInput, StepEdge } from '../../../../contract/index.ts'
import { alternativeJoins } from '../../../../contract/joins.ts'
import { isFromTrigger, type Lines, linesBetween } from '../../../../contract/lines.ts'
import { ExplainedError } from '../../../frame/errors/index.ts'
import { db, flag, table, value } from '../../../frame/storage/index.ts'
import { getWorkflowStep, getWorkflowSteps, updateWorkflowStep } from './steps.ts'
import { getWorkflow } from './workflows.ts'

const edges = table<StepEdge>('workflow_step_edges', {
  id: value(),
  fromStepId: value(),
  toStepId: value(),
  toWorkflowId: value(),
  branchLabel: value(),
  inOrder: flag(),
})

export function addStepEdge(input: NewEdgeInput): StepEdge {
  requireEnds(input)
  return edges.insert({ ...input, id: randomUUID() })
}

export const listStepEdges = (fromStepId: string): StepEdge[] => edges.where({ fromStepId }, 'ORDER BY rowid')

const listStored = (workflowId: string): StepEdge[] =>
  edges.all('WHERE from_step_id IN (SELECT id FROM workflow_steps WHERE workflow_id = ?) ORDER BY rowid', [
    workflowId,
  ])

/** All connections between a workflow's steps, in the order in which they were drawn. Where none was, the steps follow each other. */
export const listWorkflowEdges = (workflowId: string, steps = getWorkflowSteps(workflowId)): Lines =>
  linesBetween(steps, listStored(workflowId))

/** Puts these lines in place of all others, in one piece: no run sees half of a drawing. */
export const drawWorkflow = (workflowId: string, lines: Lines): void =>
  db.transaction(() => {
    const steps = getWorkflowSteps(workflowId)
    const stored = listStored(workflowId)
    const between = lines.filter(line => !isFromTrigger(line))
    const [was, is] = [alternativeJoins(linesBetween(steps, stored)), alternativeJoins(between)]
    const led = new Set(between.map(({ toStepId }) => toStepId))
    const begins = new Map(lines.filter(isFromTrigger).map(line => [line.toStepId, line]))
    // Without lines between them, steps would follow each other in their order.
    const isApart = between.length === 0 && begins.size > 1
    for (const { id, joinMode } of steps) {
      const begin = begins.get(id)
      const isMarked = begin && (!begin.inOrder || led.has(id) || isApart)
      updateWorkflowStep(id, {
        comesFrom: isMarked ? 'trigger' : begin || led.has(id) ? null : 'nowhere',
        // Where only alternatives meet, a step doesn't wait for all of them. Others keep what the user has chosen.
        joinMode: was.has(id) === is.has(id) ? joinMode : is.has(id) ? 'any' : 'all',
      })
    }
    for (const { id } of stored) edges.remove(id)
    const isUntouched = stored.length === 0 && steps.every(({ id }) => begins.has(id) || led.has(id))
    if (isUntouched && lines.every(line => line.inOrder && !line.branchLabel)) return
    for (const line of between) {
      requireEnds(line)
      edges.insert(line)
    }
  })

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
