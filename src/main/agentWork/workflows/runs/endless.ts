/**
 * By workflow: the times at which it has begun. Only workflows are counted that have started each other since the user
 * last did something.
 */
export type Rounds = Map<string, readonly number[]>

// With a slow model, a round takes long.
const A_DAY = { most: 100, within: 24 * 3_600_000, span: 'a day' }
const LIMITS = [{ most: 20, within: 3_600_000, span: 'an hour' }, A_DAY]

const isReached = (times: readonly number[], { most, within }: typeof A_DAY): boolean =>
  times.filter(at => at > Date.now() - within).length >= most

/** Where it is in doubt whether a workflow starts itself, an hour can just be busy. */
export const hasStartedTooOftenInADay = (times: readonly number[]): boolean => isReached(times, A_DAY)

/** Notes that a workflow begins once more. Answers why it goes no further, if it would never stop by itself. */
export function countStartAndCheck(rounds: Rounds, workflowId: string): string | null {
  const times = [...(rounds.get(workflowId) ?? []), Date.now()].slice(-100)
  rounds.set(workflowId, times)
  const limit = LIMITS.find(each => isReached(times, each))
  return limit
    ? `This workflow seems to start itself, alone or with others: it has begun ${limit.most} times within ${limit.span} without an answer of yours, so it ended here. Take away what leads back to it, or have a step ask you first.`
    : null
}
