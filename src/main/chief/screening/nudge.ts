export interface NudgeDecision {
  readonly promisesAction: boolean
  /** Actions of the turn that were at least begun. */
  readonly actionsDispatched: number
  readonly nudges: number
  readonly round: number
  readonly maxNudges: number
  readonly maxRounds: number
}

/** Whether the model is told to act, or to say that it won't. */
export const shouldNudgeIntent = ({
  promisesAction,
  actionsDispatched,
  nudges,
  round,
  maxNudges,
  maxRounds,
}: NudgeDecision): boolean =>
  promisesAction && actionsDispatched === 0 && nudges < maxNudges && round < maxRounds
