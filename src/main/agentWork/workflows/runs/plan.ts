import type { StepEdge, Task, WorkflowStep } from '../../../../contract/index.ts'
import {
  below,
  isFromTrigger,
  type Lines,
  withOtherAnswers,
  withTrigger,
} from '../../../../contract/lines.ts'

/** How runs of a workflow go from step to step. */
export interface Plan {
  readonly steps: readonly WorkflowStep[]
  readonly edges: readonly StepEdge[]
  /** The steps to which a line leads from the trigger. */
  readonly begins: ReadonlySet<string>
  /** The steps that this run has begun. */
  readonly begun: ReadonlySet<string>
  /** Whether nobody has drawn any line. The steps then run in their order. */
  readonly isChain: boolean
}

/** What runs can come to, and this one, which has begun some steps already. Nothing that is cut off is waited for. */
export function planOf(all: readonly WorkflowStep[], drawn: Lines, begun: Iterable<string> = []): Plan {
  const lines = withTrigger(all, drawn)
  const begins = new Set(lines.filter(isFromTrigger).map(({ toStepId }) => toStepId ?? ''))
  const reached = below(drawn, [...begins, ...begun])
  const edges = drawn.filter(({ fromStepId }) => reached.has(fromStepId))
  const isChain = lines.every(({ inOrder }) => inOrder)
  /** While steps stand in order, a decision to which nobody has given answers decides nothing. */
  const isUndecided = ({ id, nodeType }: WorkflowStep) =>
    nodeType === 'decision' &&
    !edges.some(edge => edge.fromStepId === id && edge.branchLabel) &&
    (isChain || edges.some(edge => edge.inOrder))
  const steps = all.filter(({ id }) => reached.has(id))
  return {
    steps: steps.map(step => (isUndecided(step) ? { ...step, nodeType: 'action' } : step)),
    edges: withOtherAnswers(edges),
    begins,
    begun: new Set(begun),
    isChain,
  }
}

export const stepById = ({ steps }: Plan, id: string | null): WorkflowStep | undefined =>
  steps.find(step => step.id === id)

/**
 * The step of a task. It is found by its id, since the order can change while a run waits. Old tasks only know their
 * number.
 */
export const stepOfTask = (plan: Plan, { meta, workflowStepOrder }: Task): WorkflowStep | undefined =>
  meta.step ? stepById(plan, meta.step.id) : plan.steps.find(step => step.stepOrder === workflowStepOrder)

export const nameOfStep = ({ name, stepOrder }: Pick<WorkflowStep, 'name' | 'stepOrder'>): string =>
  name || `Step ${stepOrder}`

const edgesTo = ({ edges }: Plan, { id }: WorkflowStep) => edges.filter(edge => edge.toStepId === id)

export const edgesFrom = ({ edges }: Plan, { id }: WorkflowStep): StepEdge[] =>
  edges.filter(edge => edge.fromStepId === id)

/** Whether a run begins with the step. */
export const isRoot = (plan: Plan, step: WorkflowStep): boolean => plan.begins.has(step.id)

/** Whether several connections lead to a step. */
export const isJoin = (plan: Plan, step: WorkflowStep): boolean => edgesTo(plan, step).length > 1

/** The steps that lead to this one. */
export const parentsOf = (plan: Plan, step: WorkflowStep): readonly string[] => [
  ...new Set(edgesTo(plan, step).map(edge => edge.fromStepId)),
]

/** The answers that a decision can give. */
export function labelsOf(plan: Plan, step: WorkflowStep): string[] {
  if (step.nodeType !== 'decision') return []
  return [...new Set(edgesFrom(plan, step).flatMap(({ branchLabel }) => branchLabel || []))]
}

/** The label that a model, or its user, has named: on the first line, or with all that was said. */
export function resolveDecisionBranch(answer: string, labels: readonly string[]): string | undefined {
  const whole = answer.trim().toLowerCase()
  const first = whole.split(/\r?\n/, 1)[0]?.trim()
  const named = (text: string | undefined) => labels.find(label => label.toLowerCase() === text)
  return named(first) ?? named(whole)
}

type Node = Pick<WorkflowStep, 'id' | 'name' | 'stepOrder'>
type Ends = Pick<StepEdge, 'fromStepId' | 'toStepId'>

/** Names the way to the first circle, on which a run would never end. */
export function detectCycles(plan: {
  readonly steps: readonly Node[]
  readonly edges: readonly Ends[]
}): string | null {
  const finished = new Set<string>()

  function visit(step: Node, before: readonly Node[]): string | null {
    const path = [...before, step]
    if (before.includes(step)) return `Cycle detected in workflow: ${path.map(nameOfStep).join(' → ')}`
    if (finished.has(step.id)) return null
    for (const { fromStepId, toStepId } of plan.edges) {
      const next = fromStepId === step.id && plan.steps.find(({ id }) => id === toStepId)
      const cycle = next ? visit(next, path) : null
      if (cycle) return cycle
    }
    finished.add(step.id)
    return null
  }

  for (const step of plan.steps) {
    const cycle = visit(step, [])
    if (cycle) return cycle
  }
  return null
}
