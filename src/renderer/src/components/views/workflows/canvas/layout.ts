import { Graph, layout } from '@dagrejs/dagre'
import type { NewEdgeInput, StepEdge, WorkflowStep } from '../../../../../../contract/index.ts'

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

/** The ways between the steps. As long as nobody has drawn one, the steps follow each other in their order. */
export function waysBetweenSteps(steps: readonly WorkflowStep[], edges: readonly Ends[]): readonly Ends[] {
  if (edges.length > 0) return edges
  const ordered = steps.toSorted(byOrder)
  return ordered.slice(1).map(({ id }, index) => ({ fromStepId: ordered[index]?.id ?? '', toStepId: id }))
}

/**
 * The ways of a workflow in which none was drawn, once one step leads to another. With that way alone, all other steps would
 * begin at once. They go on following each other instead, and the later of the two moves to the earlier.
 */
export function firstWays(steps: readonly WorkflowStep[], from: string, to: string): readonly Ends[] {
  const ordered = steps.toSorted(byOrder)
  const [earlier, later] = ordered.filter(({ id }) => id === from || id === to)
  const moved = ordered.flatMap(step => {
    if (step === later || !later) return []
    if (step !== earlier) return step
    return step.id === from ? [step, later] : [later, step]
  })
  return waysBetweenSteps(
    moved.map((step, index) => ({ ...step, stepOrder: index + 1 })),
    [],
  )
}

/**
 * The ways that stay beside the first that are drawn from a step. A step to which one of those leads no longer follows the one
 * before it, and a decision leads on only by its branches.
 */
export function waysBeside(steps: readonly WorkflowStep[], drawn: readonly NewEdgeInput[]): readonly Ends[] {
  const source = steps.find(({ id }) => id === drawn[0]?.fromStepId)
  const isWholeOrder = drawn.some(way => way.fromStepId !== source?.id)
  if (!source || isWholeOrder) return []
  const led = steps.filter(({ id }) => drawn.some(way => way.toStepId === id)).toSorted(byOrder)
  const [first] = led
  const comesEarlier = led.every(step => byOrder(step, source) < 0)
  const ways = first && comesEarlier ? firstWays(steps, source.id, first.id) : waysBetweenSteps(steps, [])

  const decides = (id: string) => steps.some(step => step.id === id && step.nodeType === 'decision')
  const above = ways.findIndex(({ toStepId }) => toStepId === source.id)
  return ways.filter(
    ({ fromStepId, toStepId }, index) =>
      !decides(fromStepId) && (index < above || !led.some(({ id }) => id === toStepId)),
  )
}

/**
 * The ways that lead back to a step once it leads to another. With them, the steps would form a circle, and no run could
 * begin.
 */
export function waysBack<Way extends Ends>(ways: readonly Way[], from: string, to: string): readonly Way[] {
  const reached = new Set([to])
  for (const id of reached) {
    for (const { fromStepId, toStepId } of ways) if (fromStepId === id && toStepId) reached.add(toStepId)
  }
  return ways.filter(({ fromStepId, toStepId }) => toStepId === from && reached.has(fromStepId))
}

/**
 * Those of the ways nobody has drawn that make way for the new ones: they lead to no new branch, and close no circle. Where a
 * branch leads back, they stay, or the decision would begin at once, with nothing to decide about.
 */
export function waysInTheWay(
  ways: readonly StepEdge[],
  undrawn: readonly StepEdge[],
  drawn: readonly NewEdgeInput[],
): readonly StepEdge[] {
  let left = ways
  const leadsBack = ({ fromStepId, toStepId }: NewEdgeInput) => {
    const unbranched = left.filter(way => !way.branchLabel)
    return waysBack(unbranched, fromStepId, toStepId ?? '').length > 0
  }
  const branches = drawn.filter(way => way.branchLabel && !leadsBack(way))
  const ahead = drawn.filter(way => !way.branchLabel)
  const back = ahead.flatMap(way => waysBack(ways, way.fromStepId, way.toStepId ?? ''))
  for (const way of undrawn.toReversed()) {
    const beside = left.filter(each => each !== way && each.fromStepId === way.fromStepId)
    // Only a decision with a single answer of its own needs another one.
    const makesWay = way.toStepId
      ? branches.some(({ toStepId }) => toStepId === way.toStepId)
      : new Set(beside.map(({ branchLabel }) => branchLabel)).size !== 1
    if (makesWay || back.includes(way) || leadsBack(way)) left = left.filter(each => each !== way)
  }
  return undrawn.filter(way => !left.includes(way))
}

/** The steps with which a workflow begins. */
export const rootsOf = (steps: readonly WorkflowStep[], edges: readonly Ends[]): WorkflowStep[] => {
  const reached = new Set(edges.map(edge => edge.toStepId))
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
export function placeForNext(steps: readonly WorkflowStep[], edges: readonly Ends[], seen: Place): Place {
  const taken = [TRIGGER_PLACE, ...steps.map(placeOfNode)]
  if (edges.length > 0) return nearestPlace(seen, taken)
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
  const grid = computeLayout(steps, waysBetweenSteps(steps, edges))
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
  const ways = waysBetweenSteps(steps, edges)
  const graph = new Graph()
  graph.setGraph({ rankdir: 'TB', ranksep: 80, nodesep: 60, rankalign: 'top' })
  graph.setDefaultEdgeLabel(() => ({}))
  graph.setNode(TRIGGER, { width: NODE_W, height: TRIGGER_H })
  const heights = new Map(steps.map(step => [step.id, heightOf(step)]))
  for (const [id, height] of heights) graph.setNode(id, { width: NODE_W, height })
  for (const { id } of rootsOf(steps, ways)) graph.setEdge(TRIGGER, id)
  for (const { fromStepId, toStepId } of ways) {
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
