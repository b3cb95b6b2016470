import type { ActionQuestion } from './questions.ts'
import type { OkResult } from './results.ts'
import type { Task } from './tasks.ts'
import type { ShortText } from './texts.ts'

export const STEP_OUTPUT_TYPES = [
  'Text',
  'Code',
  'Image',
  'Audio',
  'Video',
  'PlatformAction',
  'None',
] as const
export type StepOutputType = (typeof STEP_OUTPUT_TYPES)[number]
export type StepNodeType = 'action' | 'decision'

export interface Workflow {
  readonly id: string
  readonly name: ShortText
  readonly description: string
  readonly createdAt: string
  readonly status: 'active' | 'draft' | 'archived'
  readonly triggerType: 'manual' | 'scheduled' | 'external_event' | 'workflow'
  /** "daily HH:MM" or "weekly D HH:MM", where D is the weekday and 0 is Sunday. */
  readonly scheduleCron: string | null
  readonly nextRunAt: string | null
  /** The connection whose events start the workflow. */
  readonly connectorAccountId: string | null
  readonly connectorConfig: ConnectorTriggerConfig | null
  /** The text from which the workflow was generated. */
  readonly generationBrief: string | null
  readonly source: 'manual' | 'generated' | 'enhanced'
  readonly forkedFromWorkflowId: string | null
  /** Set if the workflow was made for an agent who studies a module. */
  readonly study: Study | null
}

interface Study {
  readonly subject: ShortText
  readonly module: number
  /** The name of the agent who learns. */
  readonly learner: ShortText
}

/** Which events of a connection start a workflow. */
export interface ConnectorTriggerConfig {
  readonly capabilitySource?: 'hybrid' | 'rest' | 'mcp'
  readonly capabilityName?: string
  readonly productId?: string
  readonly idField?: string
  /** The field in which an answer has its list, where its name doesn't say that. */
  readonly listField?: string
  readonly mcpTool?: string
  readonly triggerType?: string
  readonly spreadsheetId?: string
  readonly sheetRange?: string
  readonly subjectFilter?: string
}

export type NewWorkflowInput = Pick<Workflow, 'name'> &
  Partial<
    Pick<
      Workflow,
      | 'description'
      | 'status'
      | 'triggerType'
      | 'scheduleCron'
      | 'generationBrief'
      | 'source'
      | 'forkedFromWorkflowId'
      | 'study'
    >
  >

/** Absent fields keep their value. */
export type WorkflowPatch = Partial<Omit<Workflow, 'id' | 'createdAt' | 'study'>>

export interface PlatformStepConfig {
  readonly platformId?: string
  readonly platformCredentialId?: string
  readonly capabilityId?: string
  readonly targetResourceId?: string
}

export interface WorkflowStep {
  readonly id: string
  readonly workflowId: string
  readonly name: ShortText
  /** The step's number, beginning with 1. */
  readonly stepOrder: number
  readonly agentId: string
  readonly instructionTemplate: string
  readonly outputType: StepOutputType
  readonly nodeType: StepNodeType
  /** Whether a step with several parents waits for all of them or for the first. */
  readonly joinMode: 'all' | 'any'
  readonly storeToMemory: boolean
  /**
   * `trigger`: the user has runs begin with the step; `nowhere`: it isn't connected. Null if its lines say it, and a step to
   * which none leads then begins.
   */
  readonly comesFrom: 'trigger' | 'nowhere' | null
  readonly canvasX: number | null
  readonly canvasY: number | null
  readonly stepConfig: PlatformStepConfig | null
  /** Set if the agent was suggested by the generator and the user hasn't confirmed that yet. */
  readonly agentSuggested: boolean
  readonly capabilitySuggested: boolean
}

type StepBasis = 'workflowId' | 'stepOrder' | 'agentId' | 'instructionTemplate' | 'outputType'

export type NewStepInput = Pick<WorkflowStep, StepBasis> & Partial<Omit<WorkflowStep, StepBasis | 'id'>>

/** Absent fields keep their value. */
export type StepPatch = Partial<Omit<WorkflowStep, 'id' | 'workflowId'>>

/** A connection from one step to another, or to another workflow. */
export interface StepEdge {
  readonly id: string
  readonly fromStepId: string
  readonly toStepId: string | null
  readonly toWorkflowId: string | null
  /** The answer of a decision that this connection stands for. */
  readonly branchLabel: ShortText | null
  /** Whether it is only there because nobody has drawn another. */
  readonly inOrder: boolean
}

/** Absent fields keep their value; null removes it. */
export type EdgePatch = Partial<Pick<StepEdge, 'toStepId' | 'toWorkflowId' | 'branchLabel'>>
export type NewEdgeInput = Pick<StepEdge, 'fromStepId'> & EdgePatch

/** The remark on a cancelled run, which is stored as a failed one. */
export const RUN_CANCELLED = 'Run cancelled by operator'

/** How a run's remark ends if the user didn't agree to what a step was about to do. */
export const DECLINED = 'was declined by the user.'

export interface WorkflowRun {
  readonly id: string
  readonly workflowId: string
  readonly workflowName: string
  readonly startedAt: string
  readonly completedAt: string | null
  readonly status: 'running' | 'paused_approval' | 'paused_decision' | 'completed' | 'failed'
  readonly triggeredBy: Workflow['triggerType']
  readonly currentStepOrder: number | null
  readonly pendingTaskId: string | null
  readonly pendingDecisionBranch: string | null
  readonly triggerContext: string | null
  /** Why the run has failed, or which of its steps never began. */
  readonly remark: string | null
  /** The run that has replaced this one after it failed. */
  readonly repeatedBy: string | null
}

/** What has started a run. */
export interface RunOrigin extends Pick<WorkflowRun, 'triggeredBy' | 'startedAt'> {
  /** What has started the run, in the words of that, such as a mail's subject; empty if it was nothing from outside. */
  readonly subject: string
  /** Who has written the mail that has started it; empty if it was none. */
  readonly sender: string
}

/** What a workflow's runs have done while nobody was looking. */
export interface WorkflowNews {
  /** How many steps wait for the user. */
  readonly waiting: number
  /**
   * How the newest run has ended. Null if it was successful, or if the user has cancelled it. `one failed`: an earlier one,
   * for something such as a mail, has failed and wasn't run again.
   */
  readonly ended: 'failed' | 'one failed' | 'in part' | null
}

/** A run that has not ended. */
export interface RunUnderWay extends RunOrigin {
  readonly id: string
}

/** A run in the history of its workflow. */
export interface PastRun extends WorkflowRun {
  /** What the run's steps have changed in services, or may have changed, as sentences. */
  readonly sent: readonly string[]
  readonly mark?: string
}

interface PendingBasis {
  readonly taskId: string
  readonly runId: string
  readonly stepId: string
  readonly stepOrder: number
  readonly agentName: string
  readonly origin: RunOrigin
  /** What the step has to do. */
  readonly request: string
  /** How often the step was corrected while it waited. An approval only counts for what the user has seen. */
  readonly corrected: number
}

type PendingApproval = PendingBasis & {
  readonly kind: 'approval'
  /** What the step is going to do in a service, if it waits for that. */
  readonly question?: ActionQuestion
}

type PendingDecision = PendingBasis & {
  readonly kind: 'decision'
  readonly agentBranch: string
  readonly availableBranches: readonly string[]
}

/** A step of a run that waits for the user. */
export type WorkflowPendingItem = PendingApproval | PendingDecision

interface StepMoment {
  readonly taskId: string
  readonly stepOrder: number
}

/** What has just happened in a run. */
export type WorkflowEvent = { readonly runId: string; readonly workflowId: string } & WorkflowMoment

export type WorkflowMoment =
  | { readonly type: 'runStarted' }
  | {
      readonly type: 'runCompleted'
      /** Says why a step never began, if there is such a step. */
      readonly unreached?: string
      readonly mark?: string
    }
  | ({ readonly type: 'stepStarted'; readonly agentId: string } & StepMoment)
  /** The step waits for something; with null, it goes on. */
  | ({ readonly type: 'stepWaitsFor'; readonly waitsFor: string | null } & StepMoment)
  | ({ readonly type: 'stepCompleted'; readonly mark?: string } & StepMoment)
  | ({ readonly type: 'stepSkipped' } & StepMoment)
  | ({
      readonly type: 'stepWaiting'
      readonly stepName: string
      /** How many of the steps before it have finished, out of `total`. */
      readonly n: number
      readonly total: number
    } & StepMoment)
  | ({ readonly type: 'pendingApproval'; readonly workflowName: string } & PendingApproval)
  | ({ readonly type: 'stepCorrected' } & PendingApproval)
  | ({ readonly type: 'pendingDecision'; readonly workflowName: string } & PendingDecision)
  | {
      readonly type: 'runFailed'
      /** The task that has failed; null if something else has. */
      readonly taskId: string | null
      readonly error: string
      readonly reason?: 'unsupported-topology' | 'cancelled'
    }
  | { readonly type: 'externalTrigger'; readonly source: string; readonly subject: string }

/** What can be used in a generated workflow. */
export interface GeneratorContext {
  readonly agents: readonly {
    readonly id: string
    readonly name: string
    readonly icon: string
    readonly role: string
    readonly expertiseTags: readonly string[]
  }[]
  readonly platforms: readonly {
    readonly credentialId: string
    readonly platformId: string
    readonly platformName: string
    readonly suiteApps: readonly string[] | null
    readonly tools: readonly {
      readonly name: string
      readonly description: string
      readonly product: string | null
    }[]
  }[]
  readonly workflowNames: readonly string[]
}

export interface SufficiencyResult {
  readonly sufficient: boolean
  readonly questions: readonly string[]
}

export interface PlanSummary {
  readonly description: string
  readonly triggerType: 'manual' | 'scheduled' | 'workflow'
  readonly triggerDisplay: string
  readonly triggerNote: string | null
  readonly steps: readonly {
    readonly name: string
    readonly action: string
    readonly agentName: string | null
    readonly capabilityName: string | null
  }[]
  readonly toolsUsed: readonly string[]
}

export interface DraftStep {
  readonly name: ShortText
  readonly nodeType: StepNodeType
  readonly instructionTemplate: string
  readonly outputType: StepOutputType
  readonly agentId: string | null
  readonly platformCredentialId: string | null
  readonly platformProductName: string | null
  readonly platformCapabilityName: string | null
  readonly storeToMemory: boolean
  /** The number of the following step, if it isn't the next one. The first step is 1; 0 means that none follows. */
  readonly nextStepIndex?: number
  /** The answers of a decision, with the steps to which they lead. These are numbered as in `nextStepIndex`. */
  readonly branches?: readonly { readonly label: ShortText; readonly targetStepIndex: number }[]
  readonly _suiteProductMissing?: boolean
}

export interface WorkflowDraft {
  readonly trigger: {
    readonly type: 'manual' | 'scheduled' | 'workflow'
    readonly scheduleCron: string | null
    readonly targetWorkflowId: string | null
  }
  readonly steps: readonly DraftStep[]
  /** What the user still has to decide, in sentences. */
  readonly unresolved: readonly string[]
}

interface Failure {
  readonly error: string
}

export interface PersistedDraft {
  readonly workflowId: string
  readonly stepIds: readonly string[]
}

/**
 * If `ok` is false without an `error`, there is no such workflow. If `ok` is true with an `error`, the trigger was
 * changed, but what it watches can't be read for now.
 */
interface TriggerChange {
  readonly ok: boolean
  readonly workflow?: Workflow | null
  readonly error?: string
}

export interface WorkflowRequests {
  'workflow:create': (input: NewWorkflowInput) => Workflow | null
  'workflow:list': () => Workflow[]
  /** By workflow id: why it can't start now, although it is switched on. */
  'workflow:listStopped': () => Readonly<Record<string, string>>
  /** By workflow id: what the user should look at in its runs. */
  'workflow:listNews': () => Readonly<Record<string, WorkflowNews>>
  'workflow:get': (id: string) => Workflow | null
  'workflow:update': (id: string, patch: WorkflowPatch) => Workflow | null
  'workflow:delete': (id: string) => boolean
  'workflow:addStep': (input: NewStepInput) => WorkflowStep | null
  'workflow:listSteps': (workflowId: string) => WorkflowStep[]
  'workflow:updateStep': (id: string, patch: StepPatch) => WorkflowStep | null
  'workflow:deleteStep': (id: string) => boolean
  'workflow:reorderSteps': (workflowId: string, orderedIds: readonly string[]) => boolean
  /** Without a project, it runs for the active one. */
  'workflow:run': (workflowId: string, projectId?: string | null) => OkResult<{ runId: string }>
  /** Starts a run again, with the same thing that had started it, such as a mail. */
  'workflow:runAgain': (runId: string) => OkResult<{ runId: string }>
  /**
   * `corrected` is the number that the user has seen. If it is absent, the approval counts for whatever the step says
   * now.
   */
  'workflow:approve': (taskId: string, corrected?: number) => boolean
  'workflow:skip': (taskId: string) => boolean
  'workflow:cancel': (taskId: string) => boolean
  'workflow:overrideBranch': (taskId: string, branch: string) => boolean
  /** The newest runs, at most twenty. */
  'workflow:listRuns': (workflowId: string, limit?: number) => PastRun[]
  /** All runs that are under way, the newest last. */
  'workflow:listUnderWay': (workflowId: string) => RunUnderWay[]
  'workflow:cancelRun': (runId: string) => boolean
  /** Why a waiting step can't be approved, as a sentence; null if it can. */
  'workflow:whyStuck': (taskId: string) => string | null
  /** The names of the workflows that need an agent or a connection. */
  'workflow:listNeeding': (agentConnectionOrWorkflowId: string) => string[]
  'workflow:getRunTasks': (runId: string) => Task[]
  'workflow:getActivePending': (runId: string) => WorkflowPendingItem[]
  /** If the schedule is empty or absent, the workflow no longer starts by itself. */
  'workflow:setSchedule': (
    workflowId: string,
    schedule?: string | null,
  ) => OkResult<{ nextRunAt: string | null }, { nextRunAt: null }>
  'workflow:addEdge': (input: NewEdgeInput) => StepEdge
  /** All connections between the steps, also those that nobody has drawn. */
  'workflow:listEdges': (workflowId: string) => readonly StepEdge[]
  'workflow:listStepEdges': (fromStepId: string) => StepEdge[]
  'workflow:updateEdge': (id: string, patch: EdgePatch) => StepEdge | null
  'workflow:deleteEdge': (id: string) => boolean
  /** Puts these in place of all connections of a workflow. Those from its trigger are among them. */
  'workflow:draw': (workflowId: string, lines: readonly StepEdge[]) => void
  'workflow:setExternalTrigger': (
    workflowId: string,
    connectorAccountId: string,
    config: ConnectorTriggerConfig,
  ) => TriggerChange
  'workflow:clearExternalTrigger': (workflowId: string) => TriggerChange
  /** `problems` lists what couldn't be checked, in sentences. */
  'workflow:pollNow': () => { ok: true; problems?: readonly string[] }
  /** Stops the generator, since its user has left. */
  'workflow:stopGenerating': () => void
  'workflow:generateContext': (workspaceId: string) => GeneratorContext | Failure
  'workflow:checkSufficiency': (brief: string, context: GeneratorContext) => SufficiencyResult
  'workflow:generatePlanSummary': (brief: string, context: GeneratorContext) => PlanSummary | Failure
  'workflow:generateDraft': (brief: string, context: GeneratorContext) => WorkflowDraft | Failure
  'workflow:persistDraft': (
    name: ShortText,
    brief: string,
    draft: WorkflowDraft,
    context: GeneratorContext,
  ) => PersistedDraft | Failure
  'workflow:serializeWorkflowSeed': (workflowId: string) => string | Failure
  'workflow:persistFork': (
    originalId: string,
    name: ShortText,
    brief: string,
    draft: WorkflowDraft,
    context: GeneratorContext,
  ) => PersistedDraft | Failure
  'workflow:persistEnhancedDraft': (
    existingDraftId: string,
    name: ShortText,
    brief: string,
    draft: WorkflowDraft,
    context: GeneratorContext,
  ) => PersistedDraft | Failure
  'workflow:promote': (workflowId: string) => Workflow | null
  'workflow:deleteDraft': (workflowId: string) => boolean
}

export interface WorkflowPushes {
  'workflow:event': (event: WorkflowEvent) => void
}
