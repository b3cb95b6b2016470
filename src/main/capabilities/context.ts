/** What a capability action knows of the turn that asks for it. */
export interface DispatchContext {
  readonly workspaceId: string
  readonly chiefAgentId: string
  readonly sessionId: string
  /** The user has approved this very action. */
  readonly approved: boolean
  /** Why the user decides about it, whatever its own rule says. */
  readonly doubt?: string
  /** The user's message of this turn, word for word. */
  readonly triggeringMessage: string
  readonly heard?: Heard
  /** What this turn has changed, to which each action adds: small models ask for the same again. */
  readonly deeds?: Deed[]
  /** What was done in the conversation before, as `sameAs` tells it. */
  readonly earlierDeeds?: readonly string[]
  /** Aborted once the user wants it to stop. An action then ends between two steps, and says how far it came. */
  readonly signal?: AbortSignal
}

export interface Deed {
  readonly id: string
  /** With records by their ids. */
  readonly sameAs: string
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
