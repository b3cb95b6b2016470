import type { AnomalyFlag } from './agents.ts'
import type { CuTaskEnded, CuTaskProposal } from './computerUse.ts'
import type { SkillAcquisitionResult } from './skills.ts'
import type { ShortText } from './texts.ts'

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
 * How an action has ended. What was started goes on by itself, what was opened changed nothing, a handoff left the last
 * step to the user, and a stopped one ended where the user said so. Of an interrupted one nobody knows how far it came: the
 * application has ended before it.
 */
export type ActionEnding =
  'done' | 'started' | 'opened' | 'handoff' | 'failed' | 'stopped' | 'interrupted' | 'error'

/** How far an action came that the user has stopped. */
export interface ActionProgress {
  readonly steps: number
  /** Those that it would have had. */
  readonly of: number
}

/** One capability action of a turn, as the conversation keeps it. */
export interface ChiefActionRecord {
  readonly id: string
  /** What people call it. Not kept: it follows from the id. */
  readonly title?: string
  readonly status: 'done' | 'failed' | 'error'
  readonly ending?: ActionEnding
  /** What it has changed or begun, as "Create a project: Harbour". Absent where it only read or opened something. */
  readonly deed?: string
  /** The agents whose work the deed quotes. */
  readonly workOf?: string
  /** All of it, where the deed tells only its beginning. */
  readonly whole?: string
  /** The same for whatever does the very same thing, however it is written. */
  readonly sameAs?: string
  readonly progress?: ActionProgress
  readonly message?: string
  readonly evidence?: string
  readonly readExcerpt?: string
  /** Present when strangers wrote some of what was read: the addresses and sites that it names. */
  readonly strangers?: readonly string[]
}

/** What a message of the chief stands for besides its words. */
export type ChiefFact =
  | { readonly type: 'proposal'; readonly proposal: ToldProposal }
  /** The user has approved an action. Its title isn't kept. */
  | {
      readonly type: 'approved'
      readonly id: string
      readonly title?: string
      readonly ending: ActionEnding
      /** What the engine reports of it. */
      readonly detail: string
    }
  | { readonly type: 'declined' }
  /** What an action had handed over couldn't begin after all. */
  | { readonly type: 'unbegun'; readonly what: string; readonly reason: string }
  /** A task on the screen was proposed. Earlier versions kept only its goal. */
  | {
      readonly type: 'task'
      readonly goal: string
      readonly proposal?: CuTaskProposal
      /** Once it has been started. */
      readonly taskId?: string
    }
  /** It has ended, or couldn't begin. */
  | {
      readonly type: 'taskEnded'
      readonly goal: string
      readonly targetApp: string
      readonly end: Omit<CuTaskEnded, 'sessionId'>
    }
  /** The user has called out "Stop!", which ended this. */
  | { readonly type: 'calledOff'; readonly what: readonly string[] }
  /** What kept the chief from answering. */
  | { readonly type: 'failure'; readonly reason: string; readonly isTooLong?: boolean }
  /** The answer ends in the middle, since it may not grow longer or the model declined to go on. */
  | { readonly type: 'cutOff'; readonly isDeclined?: boolean }
  /** Skills were found, and wait in the approvals. */
  | { readonly type: 'acquisition'; readonly id: string }

/** A question that can't be answered any more has no token. Of those of earlier versions only one line is known. */
export type ToldProposal = Pick<CapabilityProposal, 'id' | 'gate' | 'title' | 'paramsSummary'> &
  Partial<Pick<CapabilityProposal, 'token' | 'details' | 'expiresAt' | 'isDoubtful'>> & {
    /** The user has approved or declined it. */
    readonly isDecided?: boolean
    /** What they have approved has begun, and not ended yet. */
    readonly isBegun?: boolean
  }

export type ChiefEvent = ChiefFact & {
  /** Where the chief's own words end in the message. The rest says the same as this record, in a sentence. */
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
  /** Says below a reply that nothing was done, where the reply says otherwise. */
  readonly undone?: string
}

/** A reply that is being written, as far as it has been shown. */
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

/** An action that waits for the user's word. */
export interface CapabilityProposal {
  readonly token: string
  readonly id: string
  readonly gate: 'propose' | 'destructive'
  readonly title: string
  /** What exactly the user is asked to approve, each thing by itself: no text can pass for another one. */
  readonly details: readonly ProposalDetail[]
  /** The same in one line, for the chief's model. */
  readonly paramsSummary: string
  /** From this time on it can't be approved any more. */
  readonly expiresAt: string
  /** It is asked only since somebody else may stand behind it, perhaps in the middle of what the user wants. */
  readonly isDoubtful?: true
}

export interface ProposalDetail {
  readonly label: string
  /** Records by their names. */
  readonly value: string
}

/** The answer of a turn; the field that is present tells its form. */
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

/** What the chief knows of recent work. */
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
}

/** A piece of a turn's text. */
export interface ChiefTurnText {
  readonly sessionId: string
  readonly turnId: string
  readonly text: string
}

export type ChiefActivity =
  | { sessionId: string; id: string; title: string; state: 'running' }
  | { sessionId: string; id: string; state: 'done' }

/** A push whose receipt the page confirms when it carries a nonce. */
export interface AcknowledgedPush {
  readonly ackNonce?: string
}

export type ChiefConfigPatch = Partial<
  Pick<ChiefConfig, 'agentId' | 'agentName' | 'personality' | 'seedAnswers' | 'onboardingComplete'>
>

export interface CalledOff {
  /** Whether anything was under way. */
  readonly hasEnded: boolean
  /** What the conversation has been told of it, if it doesn't show by itself. */
  readonly told?: ChiefMessage | undefined
}

export interface ChiefRequests {
  'chief:getConfig': () => ChiefConfig
  'chief:saveConfig': (patch: ChiefConfigPatch) => ChiefConfig
  'chief:newSession': () => string
  'chief:getMostRecentSession': () => string | null
  /** `isUnheard`: the user was still speaking when the last answer came, and nobody has heard any of it. */
  'chief:chat': (sessionId: string, message: string, turnId?: string, isUnheard?: boolean) => ChiefAnswer
  /**
   * An action under way ends between two steps. The turn answers with what it has said, and how far it came. An action
   * that the user has approved is stopped by the token of its question.
   */
  'chief:stopTurn': (turnId: string) => { stopped: boolean }
  /**
   * Ends every answer, what is read aloud and the task on the screen. `wasHeard`: what was read aloud has been silenced
   * already.
   */
  'chief:callOff': (sessionId: string, wasHeard?: boolean) => CalledOff
  /** The turn that this conversation waits for. */
  'chief:getTurn': (sessionId: string) => ({ turnId: string } & ChiefLive) | null
  'chief:listSessions': () => ChiefSessionSummary[]
  'chief:renameSession': (id: string, title: ShortText) => { ok: true }
  'chief:deleteSession': (id: string) => { ok: true; deletedMessages: number }
  'chief:getHistoryBefore': (sessionId: string, beforeCreatedAt: string, limit?: number) => ChiefMessage[]
  /** The chief's former name, told once after a rename. */
  'chief:renameNotice': () => { from: string | null }
  'chief:getHistory': (sessionId: string) => ChiefMessage[]
  'chief:getAwareness': () => AwarenessFeed
  /** With a platform, the policy holds there alone. */
  'chief:proposePolicy': (actionCategory: string, platformId?: string | null) => PolicyProposalAnswer
  'chief:declineProposal': (actionCategory: string, reason: string) => void
  'chief:approveCapability': (token: string, sessionId: string) => CapabilityOutcome
  'chief:declineCapability': (token: string, sessionId: string) => { declined: boolean }
  'chief:getInAppControlEnabled': () => boolean
  'chief:setInAppControlEnabled': (enabled: boolean) => void
}

export interface ChiefPushes {
  /** The conversation has been told how a task on the screen ended. */
  'chief:cuResult': (result: {
    sessionId: string
    taskId: string
    content: string
    event: ChiefEvent
  }) => void
  /** `reset` withdraws what the turn has shown so far. */
  'chief:delta': (piece: ChiefTurnText & { reset?: true }) => void
  'chief:prose': (stretch: ChiefTurnText) => void
  'chief:userTurn': (turn: ChiefTurnText) => void
  /** A message was added to a conversation, or the question with this token decided. */
  'chief:stored': (change: { sessionId: string; settled?: string }) => void
  'chief:activity': (activity: ChiefActivity) => void
  'chief:navigateTo': (target: AcknowledgedPush) => void
  'ui:stateChanged': (change: AcknowledgedPush & { domain: string }) => void
}
