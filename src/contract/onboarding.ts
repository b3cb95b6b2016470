/** How far the user is in the first run. */
export interface OnboardingProgress {
  readonly activeNode: string
  readonly completedNodes: readonly string[]
  readonly workspaceRoot: string
  readonly updatedAt: string
}

export interface OnboardingState {
  readonly firstRun: boolean
  readonly reason: string | null
  readonly freshInstall: boolean
  readonly completed: boolean
  /**
   * Can be null, so it has to be checked before `activeNode` is read.
   */
  readonly progress: OnboardingProgress | null
  readonly workspaceRoot: string
}

/**
 * Saving takes just the two node fields. The answer is the whole progress, with `workspaceRoot`
 * and `updatedAt`, which the caller can't supply.
 */
export interface OnboardingRequests {
  'onboarding:getState': () => OnboardingState
  'onboarding:saveProgress': (
    progress: Pick<OnboardingProgress, 'activeNode' | 'completedNodes'>,
  ) => OnboardingProgress
  'onboarding:complete': () => true
  'onboarding:reset': () => true
}
