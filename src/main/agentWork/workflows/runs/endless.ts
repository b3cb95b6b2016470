/**
 * By workflow: the times at which it has begun. Only workflows are counted that have started each other since the user
 * last did something.
 */
export type Rounds = Map<string, readonly number[]>

const LIMITS = [
  { most: 20, within: 3_600_000, span: 'an hour' },
  // With a slow model, a round takes long.
  { most: 100, within: 24 * 3_600_000, span: 'a day' },
]

/** Notes that a workflow begins once more. Answers why it goes no further, if it would never stop by itself. */
export function comeRound(rounds: Rounds, workflowId: string): string | null {
  const now = Date.now()
  const times = [...(rounds.get(workflowId) ?? []), now].slice(-100)
  rounds.set(workflowId, times)
  const limit = LIMITS.find(({ most, within }) => times.filter(at => at > now - within).length >= most)
  return limit
    ? `This workflow seems to start itself, alone or with others: it has begun ${limit.most} times within ${limit.span} without an answer of yours, so it ended here. Take away what leads back to it, or have a step ask you first.`
    : null
}
