import type { ChiefActionRecord } from '../../../contract/index.ts'
import type { CapabilityParams } from './catalogue/index.ts'
import type { Facts, Judgement } from './consent/index.ts'

/** What a capability action knows of the turn that asks for it. */
export interface DispatchContext {
  readonly workspaceId: string
  readonly chiefAgentId: string
  readonly sessionId: string
  /** The project in which the user has asked, or to which the chief has switched since. They may look into another. */
  readonly place?: { projectId: string | null }
  /** Whether the user has approved exactly this action. */
  readonly approved: boolean
  /** Why the user has to be asked, even if the action itself doesn't need that. */
  readonly doubt?: string
  /** What the rule on the user's wishes goes by. Without it, a call counts as their own. */
  readonly wishes?: Wishes
  /** Whether the user's message asks for this very action. */
  readonly isOwnWish?: boolean
  /** The user's message of this turn, word for word. */
  readonly triggeringMessage: string
  readonly heard?: Heard
  /** What this turn has changed until now. Small models ask for the same again, which is noticed with this list. */
  readonly deeds?: Deed[]
  /** Called right before something is done that lasts, so that it is known should the application end meanwhile. */
  readonly onDeed?: (deed: Pick<ChiefActionRecord, 'deed' | 'sameAs' | 'whole' | 'workOf'>) => void
  /** The agents whose work the call may quote, since the model has read it. */
  readonly workOf?: string
  /** The agents whose work the model may not read, so that it can't repeat what of it is to stay. */
  readonly unread?: readonly string[]
  /** Resolves at the end of the turn, when the questions that the user's message has answered are closed. */
  readonly over?: Promise<void>
  /** Aborted once the user wants it to stop. An action then ends between two steps, and says how far it came. */
  readonly signal?: AbortSignal
}

/** What a turn knows of the user's wishes, and how their words are judged. */
export interface Wishes extends Pick<Facts, 'isSmallModel' | 'hasReadStrangers'> {
  /**
   * What became of the same action earlier in the conversation. With an `id`, what the user has just approved counts, too,
   * however it is worded.
   */
  readonly earlier: (sameAs: string, id?: string) => Facts['earlier']
  /** Whether the user has pressed APPROVE for the same action while this answer was under way. */
  readonly isApproved: (sameAs: string) => boolean
  /** Asks a model about an action, which it knows by our own words. `text` is what the action says itself. */
  readonly judge: (what: Judgement, action: string, text: string) => Promise<boolean | undefined>
}

export interface Deed {
  readonly id: string
  readonly params: CapabilityParams
  /** The action with the ids of its records, for comparisons. */
  readonly sameAs: string
  /** The action as the model has written it. */
  readonly asked: string
  /** The action in our own words. */
  readonly told: string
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
