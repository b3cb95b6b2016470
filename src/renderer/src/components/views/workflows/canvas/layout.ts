import { Graph, layout } from '@dagrejs/dagre'
import type { StepEdge, WorkflowStep } from '../../../../../../contract/index.ts'
import { isFromTrigger, type Lines } from '../../../../../../contract/lines.ts'

/** The upper left corner of a node, in pixels without zoom. */
export interface Place {
  readonly x: number
  readonly y: number
}

type Ends = Pick<StepEdge, 'fromStepId' | 'toStepId'>

const byOrder = (a: WorkflowStep, b: WorkflowStep) => a.stepOrder - b.stepOrder

export const TRIGGER_PLACE: Place = { x: 300, y: 0 }

/** The distances between nodes. They leave enough room for the largest one while it shows a question. */
const ACROSS = 240
const DOWN = 180

/** The steps to which no other leads. */
const rootsOf = (steps: readonly WorkflowStep[], edges: readonly Ends[]): WorkflowStep[] => {
  const reached = new Set(edges.flatMap(edge => (isFromTrigger(edge) ? [] : edge.toStepId)))
  return steps.filter(step => !reached.has(step.id))
}

const isFree = ({ x, y }: Place, taken: readonly Place[]) =>
  !taken.some(other => Math.abs(other.x - x) < ACROSS && Math.abs(other.y - y) < DOWN)

/** The next place to the right at which a node covers no other. */
export function freePlace({ x, y }: Place, taken: readonly Place[]): Place {
  let right = x
  while (!isFree({ x: right, y }, taken)) right += ACROSS / 4
  return { x: right, y }
}

/** The nearest free place. One below is preferred to one above. */
export function nearestPlace({ x, y }: Place, taken: readonly Place[]): Place {
  for (let ring = 0; ; ring++) {
    const reach = Array.from({ length: 2 * ring + 1 }, (_, index) => index - ring)
    const around = reach
      .flatMap(right => reach.map(down => ({ right, down })))
      .filter(({ right, down }) => Math.max(Math.abs(right), Math.abs(down)) === ring)
      .toSorted((a, b) => distance(a) - distance(b))
    for (const { right, down } of around) {
      const place = { x: x + right * ACROSS, y: y + down * DOWN }
      if (isFree(place, taken)) return place
    }
  }
}

const distance = ({ right, down }: { right: number; down: number }) =>
  Math.hypot(right * ACROSS, down * DOWN) + (down < 0 ? ACROSS : 0)

/**
 * Where a new step stands. As long as nobody has drawn a way, that is below the last one, and the second after a decision
 * stands beside the first. Later, it is where the user looks.
 */
export function placeForNext(steps: readonly WorkflowStep[], edges: Lines, seen: Place): Place {
  const taken = [TRIGGER_PLACE, ...steps.map(placeOfNode)]
  if (edges.some(({ inOrder }) => !inOrder)) return nearestPlace(seen, taken)
  const [last, before] = steps.toSorted((a, b) => b.stepOrder - a.stepOrder)
  const { x, y } = last ? placeOfNode(last) : TRIGGER_PLACE
  // A step that was dragged can stand between two pixels, and the next would be too near by a hair.
  const beside = { x: Math.ceil(x) + ACROSS, y }
  const isSecond = before?.nodeType === 'decision' && last?.nodeType === 'action'
  return isSecond && isFree(beside, taken) ? beside : freePlace({ x, y: Math.ceil(y) + DOWN }, taken)
}

/** The width of a node as it is drawn. */
const WIDTH = 196

/**
 * Where a line runs that passes the steps in its way beside them, and not behind them: downwards rather at their right, and
 * upwards at their left, so that one can tell them apart. Nothing if none is in its way.
 */
export function wayAround(from: Place, to: Place, steps: readonly Place[]): number | undefined {
  const [begin, end] = [from.y + NODE_H, to.y]
  const isDown = end > begin
  const passed = steps.filter(({ y }) => (y + NODE_H / 2 - begin) * (y + NODE_H / 2 - end) < 0)
  const middle = (from.x + to.x) / 2
  // The usual line down crosses from one side to the other, and that up runs in the middle between both.
  const slope = isDown ? (to.x - from.x) / (end - begin) : 0
  const isHidden = passed.some(({ x, y }) => {
    const there = middle + slope * (y + NODE_H / 2 - (begin + end) / 2)
    return Math.abs(there - x) < WIDTH / 2 + Math.abs(slope) * NODE_H
  })
  if (!isHidden) return undefined
  const aside = isDown ? ACROSS / 2 : -ACROSS / 2
  const [nearest = middle] = [...new Set(passed.flatMap(({ x }) => [x + aside, x - aside]))]
    .filter(gap => passed.every(({ x }) => Math.abs(x - gap) >= ACROSS / 2))
    .toSorted((a, b) => Math.abs(a - middle) - Math.abs(b - middle))
  return nearest + WIDTH / 2
}

/** Places on a grid for steps that have none. Each lies below the step that leads to it. */
export function computeLayout(
  steps: readonly WorkflowStep[],
  edges: readonly Ends[],
): ReadonlyMap<string, Place> {
  const places = new Map<string, Place>()
  const ordered = steps.toSorted(byOrder)
  const known = new Set(steps.map(({ id }) => id))
  const queue = rootsOf(ordered, edges).map(({ id }, slot) => ({ id, slot, depth: 0 }))
  for (const { id, slot, depth } of queue) {
    if (places.has(id)) continue
    places.set(id, { x: slot * ACROSS, y: depth * DOWN })
    edges
      .flatMap(edge =>
        edge.fromStepId === id && edge.toStepId && known.has(edge.toStepId) ? edge.toStepId : [],
      )
      .forEach((next, index) => {
        if (!places.has(next)) queue.push({ id: next, slot: slot + index, depth: depth + 1 })
      })
  }
  // These steps form a circle, so none of them is the first.
  const left = ordered.filter(({ id }) => !places.has(id))
  left.forEach(({ id }, index) => {
    places.set(id, { x: index * ACROSS, y: steps.length * DOWN })
  })
  return places
}

/** Gives the next free place to steps that have none. They keep it while others are moved. */
export function withPlaces(
  steps: readonly WorkflowStep[],
  edges: readonly Ends[],
  before: readonly WorkflowStep[] = [],
): WorkflowStep[] {
  const shown = new Map(before.map(step => [step.id, step]))
  const known = steps.map(step => {
    const { canvasX = null, canvasY = null } = shown.get(step.id) ?? {}
    return { ...step, canvasX: step.canvasX ?? canvasX, canvasY: step.canvasY ?? canvasY }
  })
  const isHomeless = ({ canvasX, canvasY }: WorkflowStep) => canvasX === null || canvasY === null
  if (!known.some(isHomeless)) return known
  const grid = computeLayout(steps, edges)
  const taken = [TRIGGER_PLACE, ...known.filter(step => !isHomeless(step)).map(placeOfNode)]
  return known.map(step => {
    if (!isHomeless(step)) return step
    const { x, y } = grid.get(step.id) ?? TRIGGER_PLACE
    const wanted = { x: step.canvasX ?? x + 220, y: step.canvasY ?? y + 200 }
    const place = freePlace(wanted, taken)
    taken.push(place)
    return { ...step, canvasX: place.x, canvasY: place.y }
  })
}

export const placeOfNode = ({ canvasX, canvasY }: WorkflowStep): Place => ({
  x: canvasX ?? 0,
  y: canvasY ?? 0,
})

const NODE_W = 220
const NODE_H = 80
/** A decision is higher, since it needs room for its branches and for a question. */
const DECISION_H = 150
/** A step in a service may have to ask what it does there. */
const SERVICE_H = 120
const TRIGGER_H = 50
const TRIGGER = 'trigger'

/** Places for all steps in layers, from top to bottom, in the order in which they run. */
export function computeLayeredLayout(
  steps: readonly WorkflowStep[],
  edges: readonly Ends[],
): ReadonlyMap<string, Place> {
  const graph = new Graph()
  graph.setGraph({ rankdir: 'TB', ranksep: 80, nodesep: 60, rankalign: 'top' })
  graph.setDefaultEdgeLabel(() => ({}))
  graph.setNode(TRIGGER, { width: NODE_W, height: TRIGGER_H })
  const heights = new Map(steps.map(step => [step.id, heightOf(step)]))
  for (const [id, height] of heights) graph.setNode(id, { width: NODE_W, height })
  for (const { id } of rootsOf(steps, edges)) graph.setEdge(TRIGGER, id)
  for (const { fromStepId, toStepId } of edges) {
    if (toStepId && heights.has(fromStepId) && heights.has(toStepId)) graph.setEdge(fromStepId, toStepId)
  }
  layout(graph)

  const { x: left, y: top } = cornerOf(graph.node(TRIGGER), TRIGGER_H)
  return new Map(
    [...heights].map(([id, height]) => {
      const { x, y } = cornerOf(graph.node(id), height)
      return [id, { x: Math.round(x - left + 300), y: Math.round(y - top + 60) }]
    }),
  )
}

function heightOf({ nodeType, outputType }: WorkflowStep): number {
  if (nodeType === 'decision') return DECISION_H
  return outputType === 'PlatformAction' ? SERVICE_H : NODE_H
}

const cornerOf = ({ x, y }: Place, height: number): Place => ({ x: x - NODE_W / 2, y: y - height / 2 })
