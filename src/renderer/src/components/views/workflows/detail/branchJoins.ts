import type { StepEdge } from '../../../../../../contract/index.ts'

/** The ids of the steps where ways from different answers of one decision meet: a run comes there by one of them. */
export function branchJoins(edges: readonly StepEdge[]): ReadonlySet<string> {
  const found = new Set<string>()
  const answers = edges.filter(({ branchLabel }) => branchLabel)
  for (const ways of Map.groupBy(answers, ({ fromStepId }) => fromStepId).values()) {
    /** The last ways to each step, once for each answer that takes others. */
    const arrivals = new Map<string, Set<string>>()
    for (const begun of Map.groupBy(ways, ({ branchLabel }) => branchLabel).values()) {
      for (const [stepId, last] of Map.groupBy(follow(begun, edges), ({ toStepId }) => toStepId)) {
        if (!stepId) continue
        const ids = last.map(({ id }) => id).toSorted()
        arrivals.set(stepId, (arrivals.get(stepId) ?? new Set()).add(ids.join()))
      }
    }
    for (const [stepId, by] of arrivals) if (by.size > 1) found.add(stepId)
  }
  return found
}

/** All ways that a run takes which begins with these. */
function follow(begun: readonly StepEdge[], edges: readonly StepEdge[]): StepEdge[] {
  const taken = new Set(begun)
  for (const { toStepId } of taken) {
    for (const edge of edges) if (toStepId && edge.fromStepId === toStepId) taken.add(edge)
  }
  return [...taken]
}
