/*
 * Turns the workflow's data into the nodes and edges that the graph library draws. `buildNodes`
 * and `buildEdges` change nothing they are given and work from the same steps and edges. They must
 * agree on ids: an edge to another workflow finds its node through `crossId`. Steps are expected
 * to have their places already, as one without counts as standing at 0, 0.
 */
import { type Edge, MarkerType, type Node } from '@xyflow/react'
import type { CSSProperties } from 'react'
import type { Agent, StepEdge, Workflow, WorkflowStep } from '../../../../../../contract/index.ts'
import { isFromTrigger, triggerId, withOtherAnswers } from '../../../../../../contract/lines.ts'
import { partOfStudy } from '../../../../../../contract/naming.ts'
import { C } from '../../../../palette.ts'
import { idEnd, type LiveStep, type PendingItem } from '../runs/live.ts'
import { freePlace, type Place, placeOfNode, TRIGGER_PLACE, wayAround } from './layout.ts'

export type TriggerNodeType = Node<{ readonly workflow: Workflow }, 'trigger'>

export type StepNodeType = Node<
  {
    readonly step: WorkflowStep
    /** The node's name for people. */
    readonly name: string
    readonly agentName: string
    /** The answers that a decision can give. */
    readonly branches: readonly string[]
    /** Whether a run begins with this step and with others. */
    readonly startsAtOnce: boolean
    /**
     * Whether an edge leads to this step, be it from the trigger or from a step.
     */
    readonly isConnected: boolean
    readonly live: LiveStep | undefined
    readonly pending: PendingItem | undefined
    /** The end of the ids of its controls. */
    readonly idEnd: string
  },
  'action' | 'decision'
>

export type CrossWfNodeType = Node<{ readonly workflowName: string }, 'crossWf'>

export type CanvasNode = TriggerNodeType | StepNodeType | CrossWfNodeType

export interface Graph {
  readonly workflow: Workflow
  readonly steps: readonly WorkflowStep[]
  readonly edges: readonly StepEdge[]
  readonly agents: readonly Agent[]
  readonly allWorkflows: readonly Workflow[]
  /**
   * The id of a node, so it can also be that of the trigger or of another workflow's node.
   */
  readonly selectedId: string | null
  /**
   * The key is a step's `stepOrder`, not its id.
   */
  readonly live: ReadonlyMap<number, LiveStep>
  /** All steps that wait for the user. */
  readonly waiting: readonly PendingItem[]
}

const CROSS = 'cross-wf-'
const crossId = (workflowId: string) => `${CROSS}${workflowId}`
/**
 * The reverse of `crossId`: `cross-wf-7` gives `7`, and the id of any node without the prefix
 * gives undefined.
 */
export const workflowOfNode = (nodeId: string): string | undefined =>
  nodeId.startsWith(CROSS) ? nodeId.slice(CROSS.length) : undefined

export function buildNodes(graph: Graph): CanvasNode[] {
  const { workflow, steps, edges, agents, allWorkflows, selectedId, live, waiting } = graph
  const places = new Map(steps.map(step => [step.id, placeOfNode(step)]))
  const names = new Map(agents.map(({ id, name }) => [id, name]))
  // Edges without a label are left out, so a step that has no labelled edge gets no entry here and
  // falls back to `NONE` below.
  const branches = Map.groupBy(
    withOtherAnswers(edges).filter(edge => edge.branchLabel),
    edge => edge.fromStepId,
  )
  const led = new Set(edges.map(({ toStepId }) => toStepId))
  const begins = new Set(edges.filter(isFromTrigger).map(({ toStepId }) => toStepId))
  // What all three kinds of nodes share. `deletable: false` keeps the library from removing a node
  // by itself when a key is pressed.
  const basis = (id: string, position: Place) => ({
    id,
    position,
    selected: id === selectedId,
    deletable: false,
  })

  const trigger: TriggerNodeType = {
    ...basis(triggerId(workflow.id), TRIGGER_PLACE),
    type: 'trigger',
    data: { workflow },
    draggable: false,
    ariaLabel: 'Trigger',
  }
  const drawn = steps.map((step): StepNodeType => {
    const { id, nodeType, stepOrder } = step
    const agentName = names.get(step.agentId) ?? '—'
    // `||` and not `??`, so that an empty name gives way to that of the agent, too.
    const name = (workflow.study ? partOfStudy(step.name) : step.name) || agentName
    // If several unanswered questions belong to the step, the last in the list is shown.
    const pending = waiting.findLast(item => item.stepOrder === stepOrder && !item.answered)
    return {
      ...basis(id, placeOfNode(step)),
      type: nodeType,
      data: {
        step,
        name,
        agentName,
        branches: branches.get(id)?.map(edge => edge.branchLabel ?? '') ?? NONE,
        startsAtOnce: begins.size > 1 && begins.has(id),
        isConnected: led.has(id),
        live: live.get(stepOrder),
        pending,
        idEnd: pending ? idEnd(pending, waiting) : '',
      },
      // It lies over the others, since its question may need more room than there is above the next step.
      ...(pending && { zIndex: 1 }),
      ariaLabel: `${nodeType === 'decision' ? 'Decision' : 'Action'}: ${name}`,
    }
  })

  // Places that are no longer free. Each node for another workflow is added as well, so that the
  // next one avoids it.
  const taken = [TRIGGER_PLACE, ...places.values()]
  const others = new Map<string, CrossWfNodeType>()
  for (const { fromStepId, toWorkflowId } of edges) {
    // A workflow gets one node, however many steps lead to it. It stands below the source of the
    // first such edge.
    if (!toWorkflowId || others.has(toWorkflowId)) continue
    const { x, y } = places.get(fromStepId) ?? TRIGGER_PLACE
    // Moves to the right until nothing is covered, at the same height. From a step at 300, 180 the
    // wish is 300, 380. If another step stands at 300, 360, the node ends up at 540, 380, since
    // 240 is the least distance across.
    const place = freePlace({ x, y: y + 200 }, taken)
    taken.push(place)
    const workflowName = allWorkflows.find(({ id }) => id === toWorkflowId)?.name ?? 'Unknown Workflow'
    others.set(toWorkflowId, {
      ...basis(crossId(toWorkflowId), place),
      type: 'crossWf',
      data: { workflowName },
      draggable: false,
      ariaLabel: `Triggers workflow ${workflowName}`,
    })
  }
  return [trigger, ...drawn, ...others.values()]
}

/**
 * One array for all steps without branches. `useShownGraph` compares the data with `===`, so a new
 * `[]` in every build would make each of these steps look changed.
 */
const NONE: readonly string[] = []

const TRIGGER = '#00e5ff88'
const ACTION = '#6366f1'
const OTHER = '#8491a1'

/** The connections between the nodes. One that nobody has drawn looks as those from the trigger do. */
export function buildEdges({ steps, edges }: Pick<Graph, 'steps' | 'edges'>): Edge[] {
  const names = new Map(steps.map(({ id, name }) => [id, name]))
  const places = new Map(steps.map(step => [step.id, placeOfNode(step)]))
  return edges.flatMap((edge): Edge[] => {
    const { id, fromStepId: source, toStepId, toWorkflowId, branchLabel, inOrder } = edge
    // The step wins if both are given. An edge that has neither a step nor a workflow as its
    // target isn't drawn.
    const target = toStepId ?? (toWorkflowId && crossId(toWorkflowId))
    if (!target) return []
    // The order matters: a way to another workflow is dashed even if it begins at the trigger, and
    // a label colours a line only if neither case before applies.
    const colours = toWorkflowId
      ? look(OTHER, OTHER, { strokeDasharray: '4 3' })
      : inOrder || isFromTrigger(edge)
        ? look(TRIGGER, TRIGGER)
        : look(branchLabel ? C.amber : `${ACTION}99`, ACTION)
    const label = branchLabel ? { label: branchLabel } : {}
    const ariaLabel = `From ${names.get(source) ?? 'the trigger'} to ${names.get(target) ?? 'another workflow'}`
    // A source that isn't among the steps counts as the trigger. A target that isn't one, such as
    // another workflow, has no place here, so no way around is sought.
    const [from = TRIGGER_PLACE, to] = [places.get(source), places.get(target)]
    const x = to && wayAround(from, to, [...places.values()])
    // `useShownGraph` compares edges by their JSON. A field that JSON drops, such as a function,
    // could change without being noticed.
    return [{ id, source, target, ...colours, ...label, ariaLabel, data: { x } }]
  })
}

/** The colour stands in a property, since a `stroke` would beat that of a chosen line. */
const look = (stroke: string, head: string, dashes = {}) => ({
  style: { '--xy-edge-stroke': stroke, strokeWidth: 1.5, ...dashes } as CSSProperties,
  markerEnd: { type: MarkerType.ArrowClosed, color: head },
})
