/**
 * By workflow: the times at which it has begun. Only workflows are counted that have started each other since the user
 * last did something.
 */
export type Rounds = Map<string, readonly number[]>

const MOST = 20
const WITHIN_MS = 3_600_000

/** Notes that a workflow begins once more. Answers why it goes no further, if it would never stop by itself. */
export function comeRound(rounds: Rounds, workflowId: string): string | null {
  const now = Date.now()
  const times = [...(rounds.get(workflowId) ?? []).filter(at => at > now - WITHIN_MS), now]
  rounds.set(workflowId, times)
  return times.length < MOST
    ? null
    : `This workflow and others start each other: it has begun ${MOST} times within an hour without an answer of yours, so it ended here. Take away the way that leads back, or have a step ask you first.`
}
