import { randomUUID } from 'node:crypto'
import { isDeepStrictEqual } from 'node:util'
import type { EdgePatch, NewEdgeInput, StepEdge } from '../../../../contract/index.ts'
import { alternativeJoins } from '../../../../contract/joins.ts'
import { isFromTrigger, type Lines, linesBetween, withTrigger } from '../../../../contract/lines.ts'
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

const OF_WORKFLOW = 'WHERE from_step_id IN (SELECT id FROM workflow_steps WHERE workflow_id = ?)'

/** All connections between a workflow's steps, in the order in which they were drawn. Where none was, the steps follow each other. */
export const listWorkflowEdges = (workflowId: string, steps = getWorkflowSteps(workflowId)): Lines =>
  linesBetween(steps, edges.all(`${OF_WORKFLOW} ORDER BY rowid`, [workflowId]))

/**
 * Puts these lines in place of all others, in one piece: no run sees half of a drawing. While all are in order, none is stored.
 * A step where only alternatives meet doesn't wait for all of them. All others keep what the user has chosen.
 */
export const drawWorkflow = (workflowId: string, lines: Lines): void =>
  db.transaction(() => {
    const steps = getWorkflowSteps(workflowId)
    const [was, is] = [alternativeJoins(listWorkflowEdges(workflowId, steps)), alternativeJoins(lines)]
    const [fromTrigger, between] = [lines.filter(isFromTrigger), lines.filter(line => !isFromTrigger(line))]
    const drawn = steps.map((step, index) => {
      const { id } = step
      const isLed = between.some(({ toStepId }) => toStepId === id)
      const begins = fromTrigger.find(({ toStepId }) => toStepId === id)
      const isImplied = begins?.inOrder && !isLed && (between.length > 0 || index === 0)
      const comesFrom = begins ? (isImplied ? null : 'trigger') : isLed ? null : 'nowhere'
      const joinMode = was.has(id) === is.has(id) ? step.joinMode : is.has(id) ? 'any' : 'all'
      return { ...step, comesFrom, joinMode } as const
    })
    for (const [index, { id, comesFrom, joinMode }] of drawn.entries()) {
      if (!isDeepStrictEqual(drawn[index], steps[index])) updateWorkflowStep(id, { comesFrom, joinMode })
    }
    db.run(`DELETE FROM workflow_step_edges ${OF_WORKFLOW}`, [workflowId])
    if (isSame(lines, withTrigger(drawn, linesBetween(drawn, [])))) return
    for (const line of between) {
      requireEnds(line)
      edges.insert(line)
    }
  })

const isSame = (...both: readonly [Lines, Lines]): boolean => {
  const textOf = ({ fromStepId, toStepId, toWorkflowId, branchLabel, inOrder }: StepEdge) =>
    JSON.stringify([fromStepId, toStepId, toWorkflowId, branchLabel, inOrder])
  const [one, other] = both.map(lines => lines.map(textOf).toSorted().join())
  return one === other
}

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
