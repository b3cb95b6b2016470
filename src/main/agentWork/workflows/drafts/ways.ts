import type { DraftStep } from '../../../../contract/index.ts'
import { detectCycles } from '../runs/plan.ts'

/** A way from one step of a draft to another. Steps are counted from 1; 0 is the end. */
interface Way {
  readonly from: number
  readonly to: number
  readonly label: string | null
}

/** Stands for a step that the model hasn't named. */
export const NOWHERE = -1

const isPlace = (counted: number, steps: readonly DraftStep[]) => counted >= 0 && counted <= steps.length

/**
 * The connections of a draft. A step without a valid next one is followed by the next in the list, unless that begins a
 * branch.
 */
export function waysOfDraft(steps: readonly DraftStep[]): Way[] {
  const begun = new Set(steps.flatMap(branchesOf).map(branch => branch.targetStepIndex))
  return steps.flatMap((step, index): Way | Way[] => {
    const from = index + 1
    const placeOf = (named = NOWHERE) => {
      if (isPlace(named, steps)) return named
      return from === steps.length || begun.has(from + 1) ? 0 : from + 1
    }
    const branches = branchesOf(step)
    if (branches.length === 0) return { from, to: placeOf(step.nextStepIndex), label: null }
    return branches.map(({ label, targetStepIndex }) => {
      const to = placeOf(targetStepIndex)
      begun.add(to)
      return { from, to, label }
    })
  })
}

/** The connections in the form of a drawn workflow. */
export const edgesOf = (ways: readonly Way[]) =>
  ways.map(({ from, to, label }) => ({
    fromStepId: String(from),
    toStepId: to ? String(to) : null,
    branchLabel: label,
  }))

const branchesOf = ({ nodeType, branches }: DraftStep) => (nodeType === 'decision' && branches) || []

/** What would go wrong in a run, in sentences. */
export function faultsOfWays(steps: readonly DraftStep[]): string[] {
  const ways = waysOfDraft(steps)
  const cycle = detectCycles({
    steps: steps.map(({ name }, index) => ({ id: String(index + 1), name, stepOrder: index + 1 })),
    edges: edgesOf(ways),
  })
  const lost = steps.filter((_step, index) => index > 0 && !ways.some(({ to }) => to === index + 1))
  const nowhere = `leads to none of the steps 1 to ${steps.length}`
  return [
    ...steps.flatMap(step => [
      ...branchesOf(step)
        .filter(({ targetStepIndex }) => !isPlace(targetStepIndex, steps))
        .map(({ label }) => `Step "${step.name}": branch "${label}" ${nowhere}`),
      ...(isPlace(step.nextStepIndex ?? 0, steps) ? [] : [`Step "${step.name}" ${nowhere}`]),
    ]),
    ...(cycle ? [cycle] : []),
    ...lost.map(({ name }) => `Nothing leads to step "${name}": it would run at once, whatever is decided`),
  ]
}
