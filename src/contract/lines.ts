import { fold } from './words.ts'
import type { StepEdge, WorkflowStep } from './workflows.ts'

export type Lines = readonly StepEdge[]

const TRIGGER = 'trigger-'

/** What stands in place of a step where a line comes from a workflow's trigger. */
export const triggerId = (workflowId: string): string => TRIGGER + workflowId

export const isFromTrigger = ({ fromStepId }: Pick<StepEdge, 'fromStepId'>): boolean =>
  fromStepId.startsWith(TRIGGER)

/** A line that nobody has drawn. */
export const lineInOrder = (fromStepId: string, toStepId: string, id = `${fromStepId} ${toStepId}`) =>
  ({ id, fromStepId, toStepId, toWorkflowId: null, branchLabel: null, inOrder: true }) satisfies StepEdge

/** The lines between the steps of a workflow. As long as none is stored, these follow each other in their order. */
export function linesBetween(steps: readonly WorkflowStep[], stored: Lines): Lines {
  const connected = steps.filter(({ comesFrom }) => comesFrom !== 'nowhere')
  const follow = ({ id, comesFrom }: WorkflowStep, index: number) =>
    comesFrom ? [] : lineInOrder(connected[index]?.id ?? '', id)
  return stored.length > 0 ? stored : connected.slice(1).flatMap(follow)
}

/** These lines with those from the trigger to the steps with which runs begin. */
export function withTrigger(steps: readonly WorkflowStep[], lines: Lines): Lines {
  const led = new Set(lines.map(({ toStepId }) => toStepId))
  const begins = steps.filter(({ id, comesFrom }) => (comesFrom ?? !led.has(id)) && comesFrom !== 'nowhere')
  const lead = ({ id, workflowId, comesFrom }: WorkflowStep) => ({
    ...lineInOrder(triggerId(workflowId), id),
    inOrder: !comesFrom,
  })
  // In older workflows, a way can lead back to the first step.
  const isClosed = begins.length === 0 && steps.every(({ comesFrom }) => !comesFrom)
  return [...lines, ...(isClosed ? steps.slice(0, 1) : begins).map(lead)]
}

/** The steps to which one comes from these, with these themselves. */
export function below(
  lines: readonly Pick<StepEdge, 'fromStepId' | 'toStepId'>[],
  from: Iterable<string>,
): ReadonlySet<string> {
  const leaving = Map.groupBy(lines, ({ fromStepId }) => fromStepId)
  const reached = new Set(from)
  for (const id of reached) {
    for (const { toStepId } of leaving.get(id) ?? []) if (toStepId) reached.add(toStepId)
  }
  return reached
}

const OPPOSITES = new Map([
  ['yes', 'No'],
  ['no', 'Yes'],
])

/**
 * With one answer alone, a decision would always give that, and with “Yes” among others, it could refuse nothing. So it can also give
 * another one, which ends the run.
 */
export function withOtherAnswers(lines: Lines): Lines {
  const answers = Map.groupBy(
    lines.filter(({ branchLabel }) => branchLabel),
    ({ fromStepId }) => fromStepId,
  )
  const others = [...answers].flatMap(([fromStepId, given]) => {
    const labels = new Set(given.map(({ branchLabel }) => fold(branchLabel ?? '')))
    const [opposite = 'Otherwise'] = [...labels].flatMap(label => OPPOSITES.get(label) ?? [])
    const isRest = labels.has('otherwise') || (labels.size > 1 && opposite !== 'No')
    const isGiven = labels.has(fold(opposite)) || isRest
    const other = { id: `${fromStepId} other`, fromStepId, toStepId: null, toWorkflowId: null, inOrder: true }
    return isGiven ? [] : { ...other, branchLabel: opposite }
  })
  return others.length > 0 ? [...lines, ...others] : lines
}
