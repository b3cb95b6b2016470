/** What a capability action knows of the turn that asks for it. */
export interface DispatchContext {
  readonly workspaceId: string
  readonly chiefAgentId: string
  readonly sessionId: string
  /** The user has approved this very action. */
  readonly approved: boolean
  /** Someone else's text asks for it too, so the user decides whose wish it is. */
  readonly mustAsk?: boolean
  /** The user's message of this turn, word for word. */
  readonly triggeringMessage: string
  readonly heard?: Heard
  /** Aborted once the user wants it to stop. An action then ends between two steps, and says how far it came. */
  readonly signal?: AbortSignal
}

/** What the chief knows in this turn, by where it comes from. */
export interface Heard {
  /** The user's messages in this conversation. */
  readonly fromUser: readonly string[]
  /** Screens, pages, results and whatever else it has read. */
  readonly fromOutside: readonly string[]
}
