import type { AnomalyFlag } from './agents.ts'
import type { CuTaskEnded, CuTaskProposal } from './computerUse.ts'
import type { MeetingDone } from './meeting.ts'
import type { SkillAcquisitionResult } from './skills.ts'
import type { ShortText } from './texts.ts'

/** Why the chief takes no message while it is paused. */
export const CHIEF_PAUSED =
  'System agents are currently paused. Re-enable them in Settings → Governance to resume.'

export interface ChiefConfig {
  readonly id: string
  readonly agentId: string | null
  readonly agentName: ShortText
  readonly personality: string
  /** What the user answered while setting the chief up. */
  readonly seedAnswers: Readonly<Record<string, unknown>>
  readonly onboardingComplete: boolean
  /** Whether the chief may drive the interface. */
  readonly inAppControl: boolean
  readonly createdAt: string
}

/**
 * How an action has ended. "started": it goes on by itself. "opened": it has only shown something. "handoff": the last
 * step was left to the user. "stopped": the user has ended it. "interrupted": the application has ended before it, so
 * nobody knows how far it came.
 */
export type ActionEnding =
  'done' | 'started' | 'opened' | 'handoff' | 'failed' | 'stopped' | 'interrupted' | 'error'

/** How far an action had come when the user stopped it. */
export interface ActionProgress {
  readonly steps: number
  /** How many steps it would have had. */
  readonly of: number
}

/** An action of the chief in a turn, as it is stored with the conversation. */
export interface ChiefActionRecord {
  readonly id: string
  /** The action's name for people. It isn't stored, since it follows from the id. */
  readonly title?: string
  readonly status: 'done' | 'failed' | 'error'
  readonly ending?: ActionEnding
  /**
   * What the action has changed or begun, such as "Create a project: Harbour". Absent if it has only read or opened
   * something.
   */
  readonly deed?: string
  /** The agents whose work the deed quotes. */
  readonly workOf?: string
  /** The whole text, if `deed` has only its beginning, with what it has replaced. */
  readonly whole?: string
  /** Equal for two actions that do exactly the same, even if they are written differently. */
  readonly sameAs?: string
  /** The pages that it has gone to, or what it has searched the web for. */
  readonly sought?: string
  readonly progress?: ActionProgress
  /** Why it has failed, in a sentence for the user. */
  readonly reason?: string
  readonly message?: string
  readonly evidence?: string
  readonly readExcerpt?: string
  /** Set if the action has read something that strangers have written: the addresses and sites that it names. */
  readonly strangers?: readonly string[]
}

/** What a message of the chief means beyond its words. */
export type ChiefFact =
  | { readonly type: 'proposal'; readonly proposal: ToldProposal }
  /** The user has approved an action. Its title isn't stored. */
  | {
      readonly type: 'approved'
      readonly id: string
      readonly title?: string
      readonly ending: ActionEnding
      /** The technical report of its end. */
      readonly detail: string
      /** Why it has failed, in a sentence for the user. */
      readonly reason?: string
    }
  | { readonly type: 'declined' }
  /** Something that an action had started couldn't begin after all. */
  | { readonly type: 'unbegun'; readonly what: string; readonly reason: string }
  /** A task on the screen was proposed. In earlier versions, only its goal was stored. */
  | {
      readonly type: 'task'
      readonly goal: string
      readonly proposal?: CuTaskProposal
      /** Set once the task was started. */
      readonly taskId?: string
    }
  /** A task on the screen has ended, or couldn't begin. */
  | {
      readonly type: 'taskEnded'
      readonly goal: string
      readonly targetApp: string
      readonly end: Omit<CuTaskEnded, 'sessionId'>
    }
  /** A meeting has ended. With `isSettled`, there is nothing to choose any more of what agents could do of it. */
  | { readonly type: 'meeting'; readonly end: MeetingDone; readonly isSettled: boolean }
  /** The user has called "Stop!", and this is what has ended. */
  | { readonly type: 'calledOff'; readonly what: readonly string[] }
  /** Why the chief couldn't answer. */
  | { readonly type: 'failure'; readonly reason: string; readonly isTooLong?: boolean }
  /** The answer is incomplete: it has reached its longest length, or the model refused to go on. */
  | { readonly type: 'cutOff'; readonly isDeclined?: boolean }
  /** Skills were found, and wait in the approvals. */
  | { readonly type: 'acquisition'; readonly id: string }

/**
 * A question about an action. It has no token if it can't be answered any more. In earlier versions, only one line of
 * it was stored.
 */
export type ToldProposal = Pick<CapabilityProposal, 'id' | 'gate' | 'title' | 'paramsSummary'> &
  Partial<
    Pick<CapabilityProposal, 'token' | 'details' | 'expiresAt' | 'isDoubtful' | 'sameAs' | 'workOf'>
  > & {
    /** The user has approved or declined it. */
    readonly isDecided?: boolean
    /** Set while the approved action is under way. */
    readonly isBegun?: boolean
  }

export type ChiefEvent = ChiefFact & {
  /**
   * Where the chief's own words end in the message. The text after that only says the same as this record, for models.
   */
  readonly textEnd: number
}

export interface ChiefMessage {
  readonly id: string
  readonly sessionId: string
  readonly role: 'user' | 'assistant'
  readonly content: string
  readonly inputMode: string
  readonly createdAt: string
  readonly actions?: readonly ChiefActionRecord[]
  readonly event?: ChiefEvent
  /** A remark below a reply that claims something was done, when nothing was. */
  readonly undone?: string
  /** The agents whose work the model had read that wrote it. */
  readonly workOf?: string
}

/** The part of a reply that has been shown so far. */
export interface ChiefLive {
  text: string
  actions: readonly { readonly id: string; readonly title: string; readonly isRunning: boolean }[]
}

export interface ChiefSessionSummary {
  readonly id: string
  readonly title: string | null
  readonly defaultTitle: string
  readonly createdAt: string
  readonly updatedAt: string
  readonly messageCount: number
}

/** An action that waits for the user's approval. */
export interface CapabilityProposal {
  readonly token: string
  readonly id: string
  readonly gate: 'propose' | 'destructive'
  readonly title: string
  /** What exactly the user approves. Each detail is shown separately, so that none can look like another. */
  readonly details: readonly ProposalDetail[]
  /** The same details in one line, for the chief's model. */
  readonly paramsSummary: string
  /** After this time, it can no longer be approved. */
  readonly expiresAt: string
  /**
   * Set if the user is only asked because somebody else may have caused this action. That can also happen in the middle
   * of something that the user wants.
   */
  readonly isDoubtful?: true
  /** The same for each question about the very same thing. */
  readonly sameAs: string
  /** The agents whose work it quotes. */
  readonly workOf?: string
}

export interface ProposalDetail {
  readonly label: string
  /** The value for people. Records are given by name. */
  readonly value: string
  /** What stands there now, and gets lost. */
  readonly present?: string
  /** Set if it says whom something reaches, where it leads or what it costs. Such a value is never shortened. */
  readonly isWeighty?: true
  /** What belongs to this value alone. Others may have named these parts. */
  readonly parts?: readonly ProposalDetail[]
}

/** The chief's answer to a turn. The field that is there tells which form it has. */
export type ChiefAnswer =
  | {
      response: string
      actions?: readonly ChiefActionRecord[]
      event?: ChiefEvent
      undone?: string
      capabilityProposal?: CapabilityProposal
    }
  | { cuTask: CuTaskProposal; response?: string; actions: readonly ChiefActionRecord[] }
  | {
      skillAcquisition: Omit<SkillAcquisitionResult, 'announcement'>
      announcement: string
      actions: readonly ChiefActionRecord[]
      event?: ChiefEvent
    }
  | { error: string }

/** What the chief is told about recent work. */
export interface AwarenessFeed {
  readonly workflowEvents: readonly {
    readonly id: string
    readonly type: string
    readonly payload: Readonly<Record<string, unknown>>
    readonly timestamp: string
  }[]
  readonly anomalyFlags: readonly AnomalyFlag[]
}

export type PolicyProposalAnswer =
  | { proposed: true; policyId: string; title: string }
  | { proposed: false; reason: string; approved: number; rejected: number }
  | { error: string }

export interface CapabilityOutcome {
  readonly status: 'done' | 'failed' | 'error'
  readonly ending: ActionEnding
  readonly id: string
  readonly evidence?: string
  readonly message?: string
  readonly reason?: string
}

/** A piece of a turn's text. */
export interface ChiefTurnText {
  readonly sessionId: string
  readonly turnId: string
  readonly text: string
  /** The agents whose work it may quote. */
  readonly workOf?: string
}

export type ChiefActivity =
  | { sessionId: string; id: string; title: string; state: 'running' }
  | { sessionId: string; id: string; state: 'done' }

/** A message that the page has to confirm if `ackNonce` is set. */
export interface AcknowledgedPush {
  readonly ackNonce?: string
}

export type ChiefConfigPatch = Partial<
  Pick<ChiefConfig, 'agentId' | 'agentName' | 'personality' | 'seedAnswers' | 'onboardingComplete'>
>

export interface CalledOff {
  /** Whether anything was under way that has ended now. */
  readonly hasEnded: boolean
  /** The message about this in the conversation, if there is one. */
  readonly told?: ChiefMessage | undefined
}

export interface ChiefRequests {
  'chief:getConfig': () => ChiefConfig
  'chief:saveConfig': (patch: ChiefConfigPatch) => ChiefConfig
  'chief:newSession': () => string
  'chief:getMostRecentSession': () => string | null
  /** With `isUnheard`, the user was still speaking when the last answer came, and has heard nothing of it. */
  'chief:chat': (sessionId: string, message: string, turnId?: string, isUnheard?: boolean) => ChiefAnswer
  /**
   * Stops a turn. If it is carrying out an action, that ends between two steps. The turn then answers what was said,
   * and how far it came. For an action that the user has approved, `turnId` is the token of its question.
   */
  'chief:stopTurn': (turnId: string) => { stopped: boolean }
  /**
   * Ends every answer, everything that is read aloud, and the task on the screen. With `wasHeard`, the voice has been
   * silenced already.
   */
  'chief:callOff': (sessionId: string, wasHeard?: boolean) => CalledOff
  /** The turn that is under way in a conversation; null if there is none. */
  'chief:getTurn': (sessionId: string) => ({ turnId: string } & ChiefLive) | null
  'chief:listSessions': () => ChiefSessionSummary[]
  'chief:renameSession': (id: string, title: ShortText) => { ok: true }
  'chief:deleteSession': (id: string) => { ok: true; deletedMessages: number }
  'chief:getHistoryBefore': (sessionId: string, beforeCreatedAt: string, limit?: number) => ChiefMessage[]
  /** The chief's former name after it was renamed. It is answered only once. */
  'chief:renameNotice': () => { from: string | null }
  'chief:getHistory': (sessionId: string) => ChiefMessage[]
  'chief:getAwareness': () => AwarenessFeed
  /** If a platform is given, the policy only counts there. */
  'chief:proposePolicy': (actionCategory: string, platformId?: string | null) => PolicyProposalAnswer
  'chief:declineProposal': (actionCategory: string, reason: string) => void
  'chief:approveCapability': (token: string, sessionId: string) => CapabilityOutcome
  'chief:declineCapability': (token: string, sessionId: string) => { declined: boolean }
  'chief:getInAppControlEnabled': () => boolean
  'chief:setInAppControlEnabled': (enabled: boolean) => void
}

export interface ChiefPushes {
  /** A message says how a task on the screen has ended. */
  'chief:cuResult': (result: {
    sessionId: string
    taskId: string
    content: string
    event: ChiefEvent
  }) => void
  /** A piece of the reply. With `reset`, everything that the turn has shown so far has to be removed. */
  'chief:delta': (piece: ChiefTurnText & { reset?: true }) => void
  'chief:prose': (stretch: ChiefTurnText) => void
  'chief:userTurn': (turn: ChiefTurnText) => void
  /**
   * A message was added to a conversation or, with `settled`, the question with this token was decided. `told` is a
   * message that belongs to no turn, so pages hear of it only here.
   */
  'chief:stored': (change: { sessionId: string; settled?: string; told?: ChiefMessage }) => void
  'chief:activity': (activity: ChiefActivity) => void
  'chief:navigateTo': (target: AcknowledgedPush) => void
  'ui:stateChanged': (change: AcknowledgedPush & { domain: string }) => void
}
