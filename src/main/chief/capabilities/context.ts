/** What a capability action knows of the turn that asks for it. */
export interface DispatchContext {
  readonly workspaceId: string
  readonly chiefAgentId: string
  readonly sessionId: string
  /** Whether the user has approved exactly this action. */
  readonly approved: boolean
  /** Why the user has to be asked, even if the action itself doesn't need that. */
  readonly doubt?: string
  /** The same where nobody else can stand behind it: their word is enough, also a typed one. */
  readonly whyUnsure?: () => Promise<string | undefined>
  /** What the user's message means for an action about which they were asked before. */
  readonly answerFor?: (sameAs: string) => Promise<EarlierAnswer | undefined>
  /** Whether the user's message asks for this very action; undefined if the model can't tell. */
  readonly isWanted?: () => Promise<boolean | undefined>
  /** Set if a small model judges that. It likes to say yes. */
  readonly isSmallModel?: boolean
  /** The same, as a model judges it that hasn't read what strangers wrote. */
  readonly isOwnWish?: () => Promise<boolean>
  /** The user's message of this turn, word for word. */
  readonly triggeringMessage: string
  readonly heard?: Heard
  /** What this turn has changed until now. Small models ask for the same again, which is noticed with this list. */
  readonly deeds?: Deed[]
  /** What was to be changed earlier in the conversation. */
  readonly earlierDeeds?: readonly (Pick<Deed, 'id' | 'sameAs'> & { readonly isDone: boolean })[]
  /** The agents whose work the call may quote, since the model has read it. */
  readonly workOf?: string
  /** Aborted once the user wants it to stop. An action then ends between two steps, and says how far it came. */
  readonly signal?: AbortSignal
}

/** A message that doesn't follow the question at once may answer something else. */
export type EarlierAnswer = 'yes' | 'no' | 'unclear'

export interface Deed {
  readonly id: string
  /** The action with the ids of its records, for comparisons. */
  readonly sameAs: string
  /** The action as the model has written it. */
  readonly asked: string
}

/** What the chief has heard, by who wrote it. All texts are in their order. */
export interface Heard {
  /** The user's messages in this conversation, the latest last. */
  readonly fromUser: readonly string[]
  /** Texts of strangers that the chief reads for the first time in this turn. */
  readonly now: readonly string[]
  /** Texts of strangers from earlier turns. The chief still sees parts of them. */
  readonly before: readonly string[]
  /** What our own windows have shown in this conversation, where nothing says that strangers wrote it. */
  readonly shown?: readonly string[]
}
