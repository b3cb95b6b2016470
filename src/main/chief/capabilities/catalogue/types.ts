import type { TaskStatus } from '../../../../contract/index.ts'

/** The user approves before a row runs unless its gate is "none"; a "destructive" one they also finish themselves. */
export type CapabilityGate = 'none' | 'propose' | 'destructive'

/**
 * What is different once a row has been carried out. What it "shows" is only opened; what it "adds" is there once more
 * with each call; what it "starts" goes on by itself.
 */
export type CapabilityEffect = 'reads' | 'shows' | 'stops' | 'starts' | 'adds' | 'changes'

/** A type ending in "Ref" names one live record by name or id; checking a call turns it into the id. */
export type ReferenceType =
  | 'agentRef'
  | 'workflowRef'
  | 'stepRef'
  | 'stepOrTriggerRef'
  | 'waitingRef'
  | 'providerRef'
  | 'policyRef'
  | 'taskRef'
  | 'noteRef'
  | 'flagRef'
  | 'sessionRef'
  | 'connectionRef'
  | 'projectRef'
  | 'clientRef'
  | 'workspaceRef'
  | 'curriculumRef'
  | 'skillRef'
  | 'installRef'
  | 'acquisitionRef'
  | 'factRef'
  | 'proposedCurriculumRef'
  | 'failedModuleRef'
  | 'spotCheckRef'
  | 'trustProposalRef'
  | 'screenTaskRef'

export type ParamType = 'string' | 'number' | 'boolean' | 'object' | 'stringArray' | 'time' | ReferenceType

/** What runs a capability inside the main process, in place of a path through the interface. */
export type EmitKind =
  | 'cuTask'
  | 'webRead'
  | 'webSearch'
  | 'webOpen'
  | 'browserPage'
  | 'browserSnapshot'
  | 'browserInteract'
  | 'nativeSnapshot'
  | 'nativeInteract'
  | 'calendarMeetings'
  | 'meetingArmJoin'
  | 'meetingCancelJoin'
  | 'wakeDisarm'
  | 'profileUpdate'
  | 'skillAcquisition'
  | 'agentCurate'

export type CapabilityPlatform = 'darwin' | 'win32' | 'linux'

/** A call's parameters, by name, once they have been checked. */
export type CapabilityParams = Readonly<Record<string, unknown>>

export interface DescriptorParam {
  readonly name: string
  readonly type: ParamType
  readonly required: boolean
  readonly enum?: readonly string[]
  /** The option that is used for any other value. If absent, other values are refused. */
  readonly otherwise?: string
  /** Whether an empty text is allowed. */
  readonly mayBeEmpty?: true
  /** For a task or a waiting step: the states that it can have. */
  readonly among?: readonly TaskStatus[]
  readonly description: string
}

export interface DescriptorStep {
  /** The id of a control. `${name}` stands for a parameter, or for the record's id if that is a reference. */
  readonly controlId: string
  /** If set, a picture of the window is taken after the step, under this name. */
  readonly checkpoint?: string
  readonly inputParam?: string
  /** Fixed input, its texts filled like `controlId`; a canvas node's command. */
  readonly inputLiteral?: unknown
  /** If this parameter is missing, the step is left out. */
  readonly optionalIfMissing?: string
  /** The player leads up to this control and leaves it to the user. */
  readonly handoff?: boolean
  readonly note?: string
}

/** One thing the chief can do: a path through the interface (`steps`) or an executor (`emit`), never both. */
export interface CapabilityDescriptor {
  readonly id: string
  readonly title: string
  /** Read by the chief's model. */
  readonly description: string
  readonly gate: CapabilityGate
  /** What the capability does, if the other fields don't say it. `effectOfCapability` answers it for every row. */
  readonly effect?: CapabilityEffect
  readonly params: readonly DescriptorParam[]
  readonly steps: readonly DescriptorStep[]
  /** Navigates and reads, changes nothing. */
  readonly read?: boolean
  /** Set if it does something, and then reads the screen. */
  readonly readsBack?: boolean
  readonly emit?: EmitKind
  /** If absent, it works on every system. */
  readonly platforms?: readonly CapabilityPlatform[]
  /** Further rules for the model: a heading, then lines that begin with "• ". */
  readonly promptNotes?: string
}
