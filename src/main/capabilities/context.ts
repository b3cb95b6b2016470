/** What a capability action knows of the turn that asks for it. */
export interface DispatchContext {
  readonly workspaceId: string
  readonly chiefAgentId: string
  readonly sessionId: string
  /** The user has approved this very action. */
  readonly approved: boolean
  /** Someone else's text asks for it too, so the user decides whose wish it is. */
  readonly mustAsk?: boolean
  /** The user's message asks for nothing to be done. */
  readonly isUnwanted?: boolean
  /** The user's message of this turn, word for word. */
  readonly triggeringMessage: string
  /** It asks for something to be done. */
  readonly isOrder?: boolean
  readonly heard?: Heard
  /** What this turn has changed, to which each action adds: small models ask for the same again. */
  readonly deeds?: Deed[]
  /** The same of the conversation before, in words. */
  readonly earlierDeeds?: readonly string[]
  /** Aborted once the user wants it to stop. An action then ends between two steps, and says how far it came. */
  readonly signal?: AbortSignal
}

export interface Deed {
  readonly id: string
  /** Its parameters, with records by their ids. */
  readonly params: string
  /** The same as the model wrote it. */
  readonly asked: string
}

/** What the chief has heard, by who wrote it. All texts are in their order. */
export interface Heard {
  /** The user's messages in this conversation, the latest last. */
  readonly fromUser: readonly string[]
  /** What strangers wrote, and the chief reads for the first time in this turn. */
  readonly now: readonly string[]
  /** What it has read of them in earlier turns, and partly reads again. */
  readonly before: readonly string[]
}
