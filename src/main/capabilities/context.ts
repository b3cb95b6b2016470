/** What a capability action knows of the turn that asks for it. */
export interface DispatchContext {
  readonly workspaceId: string
  readonly chiefAgentId: string
  readonly sessionId: string
  /** The user has approved this very action. */
  readonly approved: boolean
  /** The user's message of this turn, word for word. */
  readonly triggeringMessage: string
}
