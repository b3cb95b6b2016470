import { below } from './lines.ts'
import { fold } from './words.ts'
import type { StepEdge } from './workflows.ts'

type Way = Pick<StepEdge, 'fromStepId' | 'toStepId' | 'branchLabel'>

/** Tells of two connections whether the same run can use both. The steps of `waiting` wait for all that can still come. */
export function takenTogether(ways: readonly Way[], waiting: ReadonlySet<string> = new Set()) {
  const waysTo = (stepId: string) => ways.filter(({ toStepId }) => toStepId === stepId)
  const upwards = ways.map(way => ({ fromStepId: way.toStepId ?? '', toStepId: way.fromStepId }))
  const depths = new Map<string, number>()
  /** A number for a step that is greater than those of all steps before it. */
  function depthOf(stepId: string): number {
    const known = depths.get(stepId)
    if (known !== undefined) return known
    // Ends the search if the steps form a circle, as they can while somebody is drawing.
    depths.set(stepId, 0)
    const depth = Math.max(0, ...waysTo(stepId).map(way => depthOf(way.fromStepId) + 1))
    depths.set(stepId, depth)
    return depth
  }

  const known = new Map<Way, Map<Way, boolean>>()
  /** Whether the same run can use both connections. */
  function areTakenTogether(one: Way, other: Way): boolean {
    if (one.fromStepId === other.fromStepId)
      return fold(one.branchLabel ?? '') === fold(other.branchLabel ?? '')
    const [first, last] = depthOf(one.fromStepId) > depthOf(other.fromStepId) ? [other, one] : [one, other]
    const answers = known.get(first) ?? new Map<Way, boolean>()
    known.set(first, answers)
    const answer = answers.get(last)
    if (answer !== undefined) return answer
    answers.set(last, false)
    // The later connection is used if its own step is reached, so only the steps before that matter.
    const before = waysTo(last.fromStepId)
    const isOpen = (way: Way) => areTakenTogether(first, way)
    const isStopped = () => waiting.has(last.fromStepId) && before.some(way => !isOpen(way) && isNeeded(way))
    const isTaken = before.length === 0 || (before.some(isOpen) && !isStopped())
    answers.set(last, isTaken)
    return isTaken
  }

  /** Whether its step never begins without the connection: no other one that leads there rules it out. */
  function isNeeded(way: Way): boolean {
    const before = below(upwards, [way.toStepId ?? ''])
    return ways.every(each => !before.has(each.toStepId ?? '') || areTakenTogether(each, way))
  }

  return areTakenTogether
}

/**
 * The ids of the steps to which alternative connections lead, so that a run only ever uses one of them. These come from
 * different answers of a decision, directly or through other steps.
 */
export function alternativeJoins(ways: readonly Way[]): ReadonlySet<string> {
  const areTakenTogether = takenTogether(ways)
  const joins = Map.groupBy(ways, ({ toStepId }) => toStepId)
  return new Set(
    [...joins].flatMap(([stepId, met]) => {
      const isEither = met.every(
        (way, index) => !met.slice(0, index).some(each => areTakenTogether(each, way)),
      )
      return stepId && met.length > 1 && isEither ? [stepId] : []
    }),
  )
}
